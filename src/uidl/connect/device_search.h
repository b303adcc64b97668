// Searches the local networks for devices.
#pragma once

#include <string>
#include <vector>

#include "uidl/endpoint.h"

namespace uidl {

class DeviceSearch final : public MessageHandler {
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
  static constexpr uint32_t kSearchGroups = 16;

  // Searches until the time-out, or without end if it is 0. With one search group, all devices
  // answer every search.
  DeviceSearch(std::shared_ptr<Endpoint> endpoint, milliseconds timeout, milliseconds interval,
               uint32_t searchGroups = kSearchGroups);

  bool isFinished() const { return Clock::now() >= endTime_; }
  // Returns found devices, but not more than maxCount. Devices that an earlier call has returned
  // are left out, unless includesTaken is true.
  std::vector<Device> TakeFoundDevices(size_t maxCount, bool includesTaken);

  bool AcceptsMessage(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point RunDueTasks(Clock::time_point now) override;

 private:
  const std::shared_ptr<Endpoint> endpoint_;
  const milliseconds interval_;
  const uint32_t searchGroups_;
  const Clock::time_point endTime_;

  // Used only by the endpoint's thread:
  Clock::time_point nextSearchTime_;
  uint32_t searchCount_ = 0;

  std::mutex mutex_;
  std::vector<Device> foundDevices_;  // guarded by mutex_
};

}  // namespace uidl
