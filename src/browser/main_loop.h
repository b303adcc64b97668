// The browser's main loop. It runs the plug-in's callbacks and the tasks that other threads pass to
// the main thread.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>

#include "base/clock.h"

namespace browser {

// A queue of tasks for the main thread. The tasks run one at a time, in the order of their due
// times. Post can be called from any thread, all other functions only on the main thread.
class MainLoop {
 public:
  using Task = std::function<void()>;
  using TimePoint = base::Clock::time_point;

  // Tasks that are posted before StartAcceptingTasks or after StopAcceptingTasks are dropped. If
  // `handleWindowEvents` is true, the loop also handles the events of windows while it waits.
  void StartAcceptingTasks(bool handleWindowEvents);
  void StopAcceptingTasks();

  void Post(Task task, TimePoint due = base::Clock::now());

  // Runs the next task that is due. If none is due, waits for a task or for window events, at most
  // until the deadline.
  void RunNextTask(TimePoint deadline);

 private:
  void WaitUntil(TimePoint time, std::unique_lock<std::mutex>& lock);

  std::mutex mutex_;
  std::condition_variable posted_;
  // Guarded by mutex_:
  bool open_ = false;
  bool hasWindows_ = false;
  std::multimap<TimePoint, Task> tasks_;
};

// Returns the process's only main loop. It is never destroyed, since threads may call Post at any
// time.
MainLoop& mainLoop();

}  // namespace browser
