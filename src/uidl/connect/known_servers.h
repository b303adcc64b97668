// Which servers know the devices that were asked for last.
#pragma once

#include <algorithm>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

#include "uidl/wire/message.h"

namespace uidl {

// Any thread may call.
class KnownServers {
 public:
  void Add(const std::string& uid, std::vector<sockaddr_in> servers) {
    constexpr size_t kMostDevices = 64;
    const std::lock_guard lock(mutex_);
    std::erase_if(devices_, [&](const Device& device) { return device.uid == uid; });
    devices_.push_back({uid, std::move(servers)});
    if (devices_.size() > kMostDevices) devices_.pop_front();
  }

  // Empty for a device that wasn't asked for.
  std::vector<sockaddr_in> Find(const std::string& uid) const {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(devices_, uid, &Device::uid);
    return found == devices_.end() ? std::vector<sockaddr_in>{} : found->servers;
  }

 private:
  struct Device {
    std::string uid;
    std::vector<sockaddr_in> servers;
  };

  mutable std::mutex mutex_;
  std::deque<Device> devices_;  // guarded by mutex_
};

}  // namespace uidl
