// Implements IWaitEvent: an event on which threads can wait. It stays set until it is reset, so
// that no thread misses it.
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
  // Wait first calls "canWait". If this returns false, the calling thread must not wait, and Wait
  // returns the current state immediately.
  explicit Event(std::function<bool()> canWait = [] { return true; })
      : canWait_(std::move(canWait)) {}

  int Wait(unsigned long ms) override {
    // Callers pass the largest number to wait without a limit. It would overflow below.
    constexpr unsigned long kMaxMs = 1UL << 31;
    if (!canWait_()) ms = 0;
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, base::milliseconds(std::min(ms, kMaxMs)),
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
  const std::function<bool()> canWait_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool isSet_ = false;
};

}  // namespace rux
