// A callback of an application that takes its time.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

// Runs once. Whoever believes that it is over, while it isn't, frees what it uses.
class LongCallback {
 public:
  void Run(std::chrono::milliseconds time = std::chrono::milliseconds(200)) {
    if (hasBegun_.exchange(true)) return;
    begun_.set_value();
    std::this_thread::sleep_for(time);
    over_.set_value(isGone_);
  }
  void WaitUntilItRuns() { begun_.get_future().wait(); }
  // What has called it is closed.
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
