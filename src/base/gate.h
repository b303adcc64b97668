// Prevents an object from being destroyed while another thread is running one of its callbacks.
#pragma once

#include <functional>
#include <thread>
#include <vector>

#include "base/clock.h"

namespace base {

// Runs the callbacks of an object. The object must close its gate before it is destroyed: this
// prevents new callbacks, and waits until the running callbacks have returned. All functions are
// thread-safe.
class Gate {
 public:
  // Runs the callback "call" on the calling thread, unless the gate is closed.
  template <class Call>
  void RunIfOpen(const Call& call) {
    if (!TryBeginCallback()) return;
    call();
    EndCallback();
  }

  // Closes the gate, and waits until its running callbacks have returned. Doesn't wait for a
  // callback if this would be a deadlock, for example if the callback itself has called this
  // function. Returns false if such a callback is still running.
  bool CloseAndWaitForCallbacks();
  // Opens the gate again, so that it runs callbacks. Can be called at any time.
  void Open();

  // Returns whether the calling thread is running one of this gate's callbacks.
  bool IsCurrentThreadInCallback() const;
  // Waits until the given thread has returned from this gate's callbacks. Returns false on timeout.
  // Returns true early if the gate is closed, or if waiting any longer would be a deadlock.
  bool WaitForCallbacksOfThread(std::thread::id thread, milliseconds timeout);

  // Calls "wait", a function that blocks until the given thread has done something. Callbacks must
  // use this function to wait for another thread. The gate then knows who waits for whom, and can
  // prevent deadlocks.
  static void WaitFromCallback(std::thread::id thread, const std::function<void()>& wait);
  // Joins a thread. Callbacks must use this function instead of thread.join(), because the joined
  // thread may be closing the callback's gate. Each would then wait for the other.
  static void JoinFromCallback(std::thread& thread) {
    WaitFromCallback(thread.get_id(), [&] { thread.join(); });
  }

 private:
  struct WaitingThreads;

  bool TryBeginCallback();
  void EndCallback();

  // Guarded by the mutex in WaitingThreads, which all gates share:
  bool closed_ = false;
  std::vector<std::thread::id> threadsInside_;  // the thread of each running callback
};

}  // namespace base
