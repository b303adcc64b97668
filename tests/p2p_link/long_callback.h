// Helps to test that a function waits until a long callback has returned.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

// The callback that is tested calls Run, which takes some time. The test waits until the callback
// has started, closes the object that has called it, and then calls ExpectFinished. Only the first
// call of Run takes time.
class LongCallback {
 public:
  void Run(std::chrono::milliseconds duration = std::chrono::milliseconds(200)) {
    if (hasStarted_.exchange(true)) return;
    started_.set_value();
    std::this_thread::sleep_for(duration);
    finishedAfterClose_.set_value(isOwnerClosed_);
  }
  void WaitUntilRunning() { started_.get_future().wait(); }
  // Must be called after the close. The test fails if the callback is still running.
  void ExpectFinished() {
    isOwnerClosed_ = true;
    EXPECT_FALSE(finishedAfterClose_.get_future().get())
        << "the callback still ran after the close";
  }

 private:
  std::promise<void> started_;
  std::promise<bool> finishedAfterClose_;
  std::atomic<bool> hasStarted_ = false;
  std::atomic<bool> isOwnerClosed_ = false;
};
