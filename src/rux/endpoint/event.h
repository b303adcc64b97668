// Stays set until it is reset, so that nobody misses it.
#pragma once

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <utility>

#include "base/clock.h"
#include "rux.h"

namespace rux {

class Event final : public IWaitEvent {
 public:
  // Who may not wait only looks.
  explicit Event(std::function<bool()> mayWait = [] { return true; })
      : mayWait_(std::move(mayWait)) {}

  int Wait(unsigned long ms) override {
    constexpr unsigned long kLongest = 1UL << 31;  // who waits for ever gives the largest number
    if (!mayWait_()) ms = 0;
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, base::milliseconds(std::min(ms, kLongest)),
                             [this] { return isSet_; });
  }
  void SetEvent() override {
    {
      const std::lock_guard lock(mutex_);
      isSet_ = true;
    }
    changed_.notify_all();
  }
  void Reset() {
    const std::lock_guard lock(mutex_);
    isSet_ = false;
  }

 private:
  const std::function<bool()> mayWait_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool isSet_ = false;
};

}  // namespace rux
