#include "base/thread.h"

#include <deque>
#include <mutex>
#include <system_error>
#include <utility>

#include "base/clock.h"
#include "base/never_destroyed_singleton.h"

namespace base {
namespace {

struct BackgroundTasks {
  static constexpr int kMaxThreads = 64;

  std::mutex mutex;
  // Guarded by mutex:
  std::deque<std::function<void()>> tasks;
  int threads = 0;
};

BackgroundTasks& GetBackgroundTasks() {
  return NeverDestroyedSingleton<BackgroundTasks>();
}

// Runs the queued tasks, and returns when the queue is empty. Each background thread runs this
// function once. RunInBackground starts a new thread when it is needed.
void RunTasks() {
  BackgroundTasks& background = GetBackgroundTasks();
  std::unique_lock lock(background.mutex);
  while (!background.tasks.empty()) {
    std::function<void()> task = std::move(background.tasks.front());
    background.tasks.pop_front();
    lock.unlock();
    task();
    // Destroy the task and the objects that it owns before the mutex is locked again, because their
    // destructors can take a long time.
    task = nullptr;
    lock.lock();
  }
  --background.threads;
}

}  // namespace

bool StartThread(std::thread& thread, const char* name, std::function<void()> body) {
  try {
    thread = std::thread([name, body = std::move(body)] {
      NameCurrentThread(name);
      body();
    });
    return true;
  } catch (const std::system_error&) {
    return false;
  }
}

bool StartDetachedThread(const char* name, std::function<void()> body) {
  std::thread thread;
  const bool hasStarted = StartThread(thread, name, std::move(body));
  if (hasStarted) thread.detach();
  return hasStarted;
}

void RunInBackground(std::function<void()> task) {
  BackgroundTasks& background = GetBackgroundTasks();
  {
    const std::lock_guard lock(background.mutex);
    background.tasks.push_back(std::move(task));
    if (background.threads == BackgroundTasks::kMaxThreads) return;
    ++background.threads;
  }
  // If no thread can be created, run the queued tasks here. This delays the caller, but otherwise
  // they might never run.
  if (!StartDetachedThread("background", RunTasks)) RunTasks();
}

}  // namespace base
