#include "base/thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <condition_variable>
#include <future>
#include <memory>
#include <mutex>
#include <thread>

#include "base/gate.h"

namespace {

using namespace std::chrono_literals;

TEST(Background, RunsEveryTaskWithoutBlockingTheCaller) {
  constexpr int kTasks = 200;
  std::mutex mutex;
  std::condition_variable changed;
  bool mayFinish = false;
  int finishedTasks = 0;
  for (int i = 0; i < kTasks; ++i) {
    base::RunInBackground([&] {
      std::unique_lock lock(mutex);
      changed.wait(lock, [&] { return mayFinish; });
      ++finishedTasks;
      changed.notify_all();
    });
  }
  std::unique_lock lock(mutex);
  EXPECT_EQ(finishedTasks, 0);
  mayFinish = true;
  changed.notify_all();
  EXPECT_TRUE(
      changed.wait_for(lock, std::chrono::seconds(30), [&] { return finishedTasks == kTasks; }));
}

TEST(Gate, CloseWaitsForRunningCallbacks) {
  base::Gate gate;
  std::barrier callbackStarted(2);
  std::atomic<bool> hasFinished = false;
  std::thread caller([&] {
    gate.RunIfOpen([&] {
      callbackStarted.arrive_and_wait();
      std::this_thread::sleep_for(50ms);
      hasFinished = true;
    });
  });
  callbackStarted.arrive_and_wait();
  gate.CloseAndWaitForCallbacks();
  EXPECT_TRUE(hasFinished);
  gate.RunIfOpen([] { ADD_FAILURE() << "the gate is closed"; });
  caller.join();
}

// A stream can be closed and immediately opened again while its frames keep arriving. The close
// must wait only for the callbacks of earlier frames.
TEST(Gate, CloseReturnsEvenIfTheGateIsOpenedAgain) {
  base::Gate gate;
  std::future<bool> closeResult;
  gate.RunIfOpen([&] {
    closeResult = std::async(std::launch::async, [&] { return gate.CloseAndWaitForCallbacks(); });
    for (bool isOpen = true; isOpen; std::this_thread::yield()) {
      isOpen = false;
      gate.RunIfOpen([&] { isOpen = true; });
    }
    gate.Open();
  });
  gate.RunIfOpen([&] { EXPECT_EQ(closeResult.wait_for(10s), std::future_status::ready); });
  EXPECT_TRUE(closeResult.get());
}

// When a connection is lost, an application may close all its connections in the callback. If
// several connections are lost at the same time, their callbacks close each other's gates.
TEST(Gate, CallbacksThatCloseEachOthersGatesDoNotDeadlock) {
  constexpr int kGates = 3;
  struct SharedState {
    base::Gate gates[kGates];
    std::barrier<> callbacksStarted{kGates};
    std::atomic<int> endedThreads = 0;
  };
  const auto state = std::make_shared<SharedState>();
  for (int i = 0; i < kGates; ++i) {
    std::thread([state, i] {
      state->gates[i].RunIfOpen([&] {
        state->callbacksStarted.arrive_and_wait();
        for (int offset = 0; offset <= kGates; ++offset)
          state->gates[(i + offset) % kGates].CloseAndWaitForCallbacks();
      });
      ++state->endedThreads;
    }).detach();
  }
  for (int i = 0; i < 1000 && state->endedThreads < kGates; ++i) std::this_thread::sleep_for(10ms);
  EXPECT_EQ(state->endedThreads, kGates);
}

// A callback may wait for a thread that is itself waiting for the callback. If the callback doesn't
// use WaitFromCallback, the gate can't detect this deadlock, and only the timeout ends it.
TEST(Gate, WaitingForAThreadToLeaveTimesOut) {
  base::Gate gate;
  const auto callbackThread = std::this_thread::get_id();
  const auto waitInBackground = [&](std::chrono::milliseconds timeout) {
    return std::async(std::launch::async, [&, timeout] {
      return gate.WaitForCallbacksOfThread(callbackThread, timeout);
    });
  };
  EXPECT_TRUE(waitInBackground(1h).get());
  std::future<bool> waitResult;
  gate.RunIfOpen([&] {
    EXPECT_TRUE(gate.WaitForCallbacksOfThread(callbackThread, 1h))
        << "a callback doesn't wait for itself";
    EXPECT_FALSE(waitInBackground(10ms).get());
    waitResult = waitInBackground(1h);
    EXPECT_EQ(waitResult.wait_for(10ms), std::future_status::timeout);
    gate.CloseAndWaitForCallbacks();
    EXPECT_TRUE(waitResult.get()) << "the gate is closed";
    gate.Open();
    waitResult = waitInBackground(1h);
  });
  EXPECT_TRUE(waitResult.get());
}

}  // namespace
