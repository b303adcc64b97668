// Stays set until it is reset, so that nobody misses it.
#pragma once

#include <condition_variable>
#include <mutex>

#include "base/clock.h"

namespace rux {

class Event {
 public:
  void Set() {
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
  bool Wait(base::milliseconds limit) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, limit, [this] { return isSet_; });
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool isSet_ = false;
};

}  // namespace rux
