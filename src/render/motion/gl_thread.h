#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

// A function that creates a GL context and makes it current on the calling thread. The context
// exists until the returned object is destroyed. The function returns null if it can't create a
// context.
using MakeGlContext = std::function<std::shared_ptr<void>()>;

// A thread with its own GL context. It runs tasks for other threads, one after another.
class GlThread {
 public:
  explicit GlThread(MakeGlContext makeContext);
  ~GlThread();

  // Runs the task on the GL thread and waits until the task is done. Returns false without running
  // it if the thread couldn't be started or has no GL context. Can be called from any other thread.
  bool RunAndWait(const std::function<void()>& task);

 private:
  struct Task {
    const std::function<void()>& run;
    bool done = false;
  };
  void RunTasksUntilStopped(const MakeGlContext& makeContext);

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::deque<Task*> tasks_;
  bool canRunTasks_ = true;
  bool stopRequested_ = false;

  std::thread thread_;
};
