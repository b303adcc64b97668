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

  // Search messages are numbered from 0 to 15, and then from 0 again. All devices answer number 0,
  // and each device also answers one other number. This avoids too many answers at the same time.
  static constexpr uint32_t kSearchGroups = 16;

  // Searches until the timeout, or without end if "timeout" is 0. If searchGroups is 1, all devices
  // answer every search message.
  DeviceSearch(std::shared_ptr<Endpoint> endpoint, milliseconds timeout, milliseconds interval,
               uint32_t searchGroups = kSearchGroups);

  bool isFinished() const { return Clock::now() >= endTime_; }
  // Returns up to maxCount of the devices that were found. If includeReturned is false, leaves out
  // the devices that an earlier call has returned.
  std::vector<Device> GetFoundDevices(size_t maxCount, bool includeReturned);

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
