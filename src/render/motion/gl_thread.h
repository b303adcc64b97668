#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

// Makes a GL context current on the thread that calls it. The context stays that thread's until the
// result goes; null when there is none.
using MakeGlContext = std::function<std::shared_ptr<void>()>;

// A thread with a GL context of its own, which does what others give it, in turn.
class GlThread {
 public:
  explicit GlThread(MakeGlContext makeContext);
  ~GlThread();

  // Any thread; returns when the task is done. False, with nothing done, when there is no thread or
  // no context.
  bool Run(const std::function<void()>& task);

 private:
  struct Task {
    const std::function<void()>& run;
    bool done = false;
  };
  void Work(const MakeGlContext& makeContext);

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::deque<Task*> tasks_;
  bool works_ = true;
  bool ending_ = false;

  std::thread thread_;
};
