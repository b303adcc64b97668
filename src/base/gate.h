// Between threads that call back and an owner who wants to hear nothing more.
#pragma once

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace base {

// Lets calls through until it is closed. Any thread may call.
class Gate {
 public:
  // Makes the call, unless the gate is closed.
  template <class Call>
  void Pass(const Call& call) {
    {
      const std::lock_guard lock(mutex_);
      if (closed_) return;
      inside_.push_back(std::this_thread::get_id());
    }
    call();
    const std::lock_guard lock(mutex_);
    inside_.erase(std::ranges::find(inside_, std::this_thread::get_id()));
    left_.notify_all();
  }

  // Waits for calls that are under way, but not for those that this thread is inside of.
  void Close() {
    std::unique_lock lock(mutex_);
    closed_ = true;
    left_.wait(lock, [this] {
      const auto self = std::this_thread::get_id();
      return std::ranges::all_of(inside_, [self](std::thread::id one) { return one == self; });
    });
  }

 private:
  std::mutex mutex_;
  std::condition_variable left_;
  // Guarded by mutex_:
  bool closed_ = false;
  std::vector<std::thread::id> inside_;
};

}  // namespace base
