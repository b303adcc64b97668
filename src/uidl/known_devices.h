// What masters have told of the devices that were asked for last.
#pragma once

#include <algorithm>
#include <array>
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "uidl/wire/message.h"

namespace uidl {

// What a device is, as its maker has numbered it, and what it can do: 1 or 0 for each.
struct DeviceIds {
  uint16_t vendor = 0;
  uint16_t product = 0;
  uint16_t group = 0;
  std::array<uint8_t, 7> abilities{1, 1, 1, 1, 1, 1, 1};
};

struct KnownDevice {
  std::string uid;
  DeviceIds ids;
  std::vector<sockaddr_in> servers;  // that know it
};

// Any thread may call.
class KnownDevices {
 public:
  // Without ids those stay that were told before.
  void Add(const std::string& uid, const std::optional<DeviceIds>& ids,
           std::vector<sockaddr_in> servers) {
    constexpr size_t kMost = 64;
    KnownDevice device = Find(uid);
    device.uid = uid;
    device.ids = ids.value_or(device.ids);
    device.servers = std::move(servers);
    const std::lock_guard lock(mutex_);
    std::erase_if(devices_, [&](const KnownDevice& other) { return other.uid == uid; });
    devices_.push_back(std::move(device));
    if (devices_.size() > kMost) devices_.pop_front();
  }

  // Nothing of a device that wasn't asked for.
  KnownDevice Find(const std::string& uid) const {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(devices_, uid, &KnownDevice::uid);
    return found == devices_.end() ? KnownDevice{} : *found;
  }

 private:
  mutable std::mutex mutex_;
  std::deque<KnownDevice> devices_;  // guarded by mutex_
};

}  // namespace uidl
