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
  void Run(std::chrono::milliseconds time = std::chrono::milliseconds(200)) {
    if (hasBegun_.exchange(true)) return;
    begun_.set_value();
    std::this_thread::sleep_for(time);
    over_.set_value(isGone_);
  }
  void WaitUntilItRuns() { begun_.get_future().wait(); }
  // Must be called after the close. The test fails if the callback is still running.
  void ExpectThatItIsOver() {
    isGone_ = true;
    EXPECT_FALSE(over_.get_future().get()) << "it still ran after the close";
  }

 private:
  std::promise<void> begun_;
  std::promise<bool> over_;
  std::atomic<bool> hasBegun_ = false;
  std::atomic<bool> isGone_ = false;
};
