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
  bool open = false;
  int done = 0;
  for (int i = 0; i < kTasks; ++i) {
    base::RunInBackground([&] {
      std::unique_lock lock(mutex);
      changed.wait(lock, [&] { return open; });
      ++done;
      changed.notify_all();
    });
  }
  std::unique_lock lock(mutex);
  EXPECT_EQ(done, 0);
  open = true;
  changed.notify_all();
  EXPECT_TRUE(changed.wait_for(lock, std::chrono::seconds(30), [&] { return done == kTasks; }));
}

TEST(Gate, CloseWaitsForRunningCallbacks) {
  base::Gate gate;
  std::barrier inside(2);
  std::atomic<bool> hasLeft = false;
  std::thread caller([&] {
    gate.RunIfOpen([&] {
      inside.arrive_and_wait();
      std::this_thread::sleep_for(50ms);
      hasLeft = true;
    });
  });
  inside.arrive_and_wait();
  gate.CloseAndWaitForCallbacks();
  EXPECT_TRUE(hasLeft);
  gate.RunIfOpen([] { ADD_FAILURE() << "it is closed"; });
  caller.join();
}

// A stream can be closed and immediately opened again while its frames keep arriving. The close
// must wait only for the callbacks of earlier frames.
TEST(Gate, CloseReturnsEvenIfTheGateIsOpenedAgain) {
  base::Gate gate;
  std::future<bool> closed;
  gate.RunIfOpen([&] {
    closed = std::async(std::launch::async, [&] { return gate.CloseAndWaitForCallbacks(); });
    for (bool isOpen = true; isOpen; std::this_thread::yield()) {
      isOpen = false;
      gate.RunIfOpen([&] { isOpen = true; });
    }
    gate.Open();
  });
  gate.RunIfOpen([&] { EXPECT_EQ(closed.wait_for(10s), std::future_status::ready); });
  EXPECT_TRUE(closed.get());
}

// When a connection is lost, an application may close all its connections in the callback. If
// several connections are lost at the same time, their callbacks close each other's gates.
TEST(Gate, CallbacksThatCloseEachOthersGatesDoNotDeadlock) {
  constexpr int kGates = 3;
  struct Gates {
    base::Gate gates[kGates];
    std::barrier<> inside{kGates};
    std::atomic<int> ended = 0;
  };
  const auto all = std::make_shared<Gates>();
  for (int i = 0; i < kGates; ++i) {
    std::thread([all, i] {
      all->gates[i].RunIfOpen([&] {
        all->inside.arrive_and_wait();
        for (int next = 0; next <= kGates; ++next)
          all->gates[(i + next) % kGates].CloseAndWaitForCallbacks();
      });
      ++all->ended;
    }).detach();
  }
  for (int i = 0; i < 1000 && all->ended < kGates; ++i) std::this_thread::sleep_for(10ms);
  EXPECT_EQ(all->ended, kGates);
}

// A callback may wait for a thread that is itself waiting for the callback. If the callback doesn't
// use WaitFromCallback, the gate can't detect this deadlock, and only the timeout ends it.
TEST(Gate, WaitingForAThreadToLeaveTimesOut) {
  base::Gate gate;
  const auto caller = std::this_thread::get_id();
  const auto await = [&](std::chrono::milliseconds limit) {
    return std::async(std::launch::async,
                      [&, limit] { return gate.WaitForCallbacksOfThread(caller, limit); });
  };
  EXPECT_TRUE(await(1h).get());
  std::future<bool> waits;
  gate.RunIfOpen([&] {
    EXPECT_TRUE(gate.WaitForCallbacksOfThread(caller, 1h)) << "itself";
    EXPECT_FALSE(await(10ms).get());
    waits = await(1h);
    EXPECT_EQ(waits.wait_for(10ms), std::future_status::timeout);
    gate.CloseAndWaitForCallbacks();
    EXPECT_TRUE(waits.get()) << "the gate is closed";
    gate.Open();
    waits = await(1h);
  });
  EXPECT_TRUE(waits.get());
}

}  // namespace
