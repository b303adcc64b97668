// The browser's main thread: everything that happens to the plug-in happens in one of its turns.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>

#include "base/clock.h"

namespace browser {

// Tasks for one thread, run one at a time in the order of their due times. Any thread may post;
// the main thread calls the rest.
class MainLoop {
 public:
  using Task = std::function<void()>;
  using TimePoint = base::Clock::time_point;

  // Tasks are taken only between Open and Close: a thread that outlives its page posts into the
  // void. With window events, waiting is left to the window system, which hands them on meanwhile.
  void Open(bool windowEvents);
  void Close();

  void Post(Task task, TimePoint due = base::Clock::now());

  // Runs the next task that is due. Without one it waits, at most until the deadline, for a task or
  // for window events.
  void Turn(TimePoint deadline);

 private:
  void WaitUntil(TimePoint time, std::unique_lock<std::mutex>& lock);

  std::mutex mutex_;
  std::condition_variable posted_;
  // Guarded by mutex_:
  bool open_ = false;
  bool windowEvents_ = false;
  std::multimap<TimePoint, Task> tasks_;
};

// The process's one loop. It is never destroyed, since threads may post at any time.
MainLoop& mainLoop();

}  // namespace browser
