// The search for all devices on the networks around.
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

  // Of many devices only some answer at a time: those that have drawn the question's number. With 1
  // all answer each question.
  static constexpr uint32_t kNumbers = 16;

  // A limit of 0: as long as it is a member.
  DeviceSearch(std::shared_ptr<Kit> kit, milliseconds limit, milliseconds period,
               uint32_t numbers = kNumbers);

  bool isOver() const { return Clock::now() >= end_; }
  // At most so many, all or those that weren't taken before.
  std::vector<Device> Take(size_t most, bool all);

  bool Takes(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point OnTime(Clock::time_point now) override;

 private:
  const std::shared_ptr<Kit> kit_;
  const milliseconds period_;
  const uint32_t numbers_;
  const Clock::time_point end_;

  // Used by the kit's thread alone:
  Clock::time_point next_;
  uint32_t count_ = 0;

  std::mutex mutex_;
  std::vector<Device> found_;  // guarded by mutex_
};

}  // namespace uidl
