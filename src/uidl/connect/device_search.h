// Searches the local networks for devices.
#pragma once

#include <string>
#include <vector>

#include "uidl/kit.h"

namespace uidl {

class DeviceSearch final : public Member {
 public:
  struct Device {
    std::string uid;
    sockaddr_in address;
    std::string name;
    bool isNew = true;
  };

  // The searches are numbered from 0 to 15, over and over again. All devices answer number 0. To
  // avoid too many answers at once, each of the other numbers is answered only by the devices that
  // have chosen it at random.
  static constexpr uint32_t kNumbers = 16;

  // Searches until the time-out, or without end if it is 0. With one search group, all devices
  // answer every search.
  DeviceSearch(std::shared_ptr<Kit> kit, milliseconds limit, milliseconds period,
               uint32_t numbers = kNumbers);

  bool isOver() const { return Clock::now() >= end_; }
  // Returns found devices, but not more than maxCount. Devices that an earlier call has returned
  // are left out, unless includesTaken is true.
  std::vector<Device> Take(size_t most, bool all);

  bool Takes(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point OnTime(Clock::time_point now) override;

 private:
  const std::shared_ptr<Kit> kit_;
  const milliseconds period_;
  const uint32_t numbers_;
  const Clock::time_point end_;

  // Used only by the endpoint's thread:
  Clock::time_point next_;
  uint32_t count_ = 0;

  std::mutex mutex_;
  std::vector<Device> found_;  // guarded by mutex_
};

}  // namespace uidl
