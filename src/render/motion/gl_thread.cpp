/*
 * Passes tasks from waiting callers to one thread through a queue of pointers. A single condition
 * variable announces new tasks, finished tasks and the end, hence notify_all.
 */
#include "render/motion/gl_thread.h"

#include <utility>

#include "base/thread.h"

GlThread::GlThread(MakeGlContext makeContext) {
  const auto work = [this, makeContext = std::move(makeContext)] {
    RunTasksUntilStopped(makeContext);
  };
  if (base::StartThread(thread_, "gl", work)) return;
  std::lock_guard lock(mutex_);
  canRunTasks_ = false;
}

GlThread::~GlThread() {
  {
    std::lock_guard lock(mutex_);
    stopRequested_ = true;
  }
  changed_.notify_all();
  if (thread_.joinable()) thread_.join();
}

bool GlThread::RunAndWait(const std::function<void()>& run) {
  Task task{run};
  std::unique_lock lock(mutex_);
  tasks_.push_back(&task);
  changed_.notify_all();
  changed_.wait(lock, [&] { return task.done || !canRunTasks_; });
  // The task lives on this stack frame, so its pointer must not stay in the queue.
  if (!task.done) std::erase(tasks_, &task);
  return task.done;
}

void GlThread::RunTasksUntilStopped(const MakeGlContext& makeContext) {
  const std::shared_ptr<void> context = makeContext();
  std::unique_lock lock(mutex_);
  while (context) {
    changed_.wait(lock, [this] { return stopRequested_ || !tasks_.empty(); });
    // When a stop is requested, tasks that are still queued run first.
    if (tasks_.empty()) return;
    Task& task = *tasks_.front();
    tasks_.pop_front();
    // Unlocked so that other threads can queue tasks meanwhile.
    lock.unlock();
    task.run();
    lock.lock();
    task.done = true;
    changed_.notify_all();
  }
  canRunTasks_ = false;
  changed_.notify_all();
}
