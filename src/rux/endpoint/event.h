// Stays set until it is reset, so that nobody misses it.
#pragma once

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "base/clock.h"
#include "rux.h"
#include "rux/endpoint/worker.h"

namespace rux {

class Event final : public IWaitEvent {
 public:
  // In an event it only looks: the thread may be the one that would make room.
  int Wait(unsigned long ms) override {
    constexpr unsigned long kLongest = 1UL << 31;  // who waits for ever gives the largest number
    std::unique_lock lock(mutex_);
    if (Worker::IsCurrent()) return isSet_;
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
  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool isSet_ = false;
};

}  // namespace rux
