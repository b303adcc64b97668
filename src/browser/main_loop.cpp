#include "browser/main_loop.h"

#include <GLFW/glfw3.h>

#include <algorithm>
#include <utility>

#include "base/never_destroyed_singleton.h"

namespace browser {

void MainLoop::StartAcceptingTasks(bool handleWindowEvents) {
  const std::lock_guard lock(mutex_);
  open_ = true;
  hasWindows_ = handleWindowEvents;
}

void MainLoop::StopAcceptingTasks() {
  // Declared before the lock, so that the tasks are destroyed after the lock has been released.
  // They own callbacks whose destructors may call Post, which needs the lock.
  std::multimap<TimePoint, Task> dropped;
  const std::lock_guard lock(mutex_);
  open_ = false;
  dropped.swap(tasks_);
}

void MainLoop::Post(Task task, TimePoint due) {
  const std::lock_guard lock(mutex_);
  if (!open_) return;
  const auto added = tasks_.emplace(due, std::move(task));
  if (added != tasks_.begin()) return;  // the loop will wake up for an earlier task anyway
  if (hasWindows_) {
    glfwPostEmptyEvent();
  } else {
    posted_.notify_one();
  }
}

void MainLoop::RunNextTask(TimePoint deadline) {
  if (hasWindows_) glfwPollEvents();
  std::unique_lock lock(mutex_);
  if (tasks_.empty() || tasks_.begin()->first > base::Clock::now()) {
    WaitUntil(tasks_.empty() ? deadline : std::min(deadline, tasks_.begin()->first), lock);
  }
  if (tasks_.empty() || tasks_.begin()->first > base::Clock::now()) return;
  const Task task = std::move(tasks_.extract(tasks_.begin()).mapped());
  lock.unlock();
  task();
}

void MainLoop::WaitUntil(TimePoint time, std::unique_lock<std::mutex>& lock) {
  if (!hasWindows_) {
    posted_.wait_until(lock, time);
    return;
  }
  lock.unlock();
  const std::chrono::duration<double> seconds = time - base::Clock::now();
  if (seconds.count() > 0) glfwWaitEventsTimeout(seconds.count());
  lock.lock();
}

MainLoop& mainLoop() {
  return base::NeverDestroyedSingleton<MainLoop>();
}

}  // namespace browser
