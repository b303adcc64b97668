// Stores the ids and servers of the last devices that the master servers were asked about.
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

// The numbers that identify a type of device, and the functions that such devices support.
struct DeviceIds {
  uint16_t vendor = 0;
  uint16_t product = 0;
  uint16_t group = 0;
  // Each element says whether these devices support a certain function (1) or not (0). The library
  // itself doesn't use these numbers. It only passes them to callers of UIDL_Get_Capability.
  std::array<uint8_t, 7> abilities{1, 1, 1, 1, 1, 1, 1};
};

struct KnownDevice {
  std::string uid;
  DeviceIds ids;
  std::vector<sockaddr_in> servers;  // the servers that the device is registered with
};

// The 64 devices that were queried last. All functions are thread-safe.
class KnownDevices {
 public:
  // Stores a device and its servers. If ids is nullopt, the device keeps the ids that were stored
  // before.
  void AddDevice(const std::string& uid, const std::optional<DeviceIds>& ids,
                 std::vector<sockaddr_in> servers) {
    constexpr size_t kMaxDevices = 64;
    KnownDevice device = FindDevice(uid);
    device.uid = uid;
    device.ids = ids.value_or(device.ids);
    device.servers = std::move(servers);
    const std::lock_guard lock(mutex_);
    std::erase_if(devices_, [&](const KnownDevice& other) { return other.uid == uid; });
    devices_.push_back(std::move(device));
    if (devices_.size() > kMaxDevices) devices_.pop_front();
  }

  // Returns the device with this uid, or an empty entry if the device is unknown.
  KnownDevice FindDevice(const std::string& uid) const {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(devices_, uid, &KnownDevice::uid);
    return found == devices_.end() ? KnownDevice{} : *found;
  }

 private:
  mutable std::mutex mutex_;
  std::deque<KnownDevice> devices_;  // guarded by mutex_
};

}  // namespace uidl
