#include "base/thread.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>

namespace {

TEST(Background, CarriesOutEveryTaskAndHoldsUpNobody) {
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

}  // namespace
