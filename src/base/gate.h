// Prevents an object from being destroyed while another thread is running one of its callbacks.
#pragma once

#include <functional>
#include <thread>
#include <vector>

#include "base/clock.h"

namespace base {

// Runs the callbacks of an object. The object must close its gate before it is destroyed. Closing
// the gate prevents new callbacks, and waits until the running callbacks have returned. If this
// wait would be a deadlock, the gate notices it and doesn't wait. All functions are thread-safe.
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
  // callback that has called this function, or that is itself waiting for the calling thread: this
  // would be a deadlock. Returns false if such a callback is still running.
  bool CloseAndWaitForCallbacks();
  // Opens the gate again, so that it runs callbacks. Can be called even while another thread is
  // waiting in CloseAndWaitForCallbacks. That thread doesn't wait for callbacks that start after
  // this call.
  void Open();

  // Returns whether the calling thread is running one of this gate's callbacks.
  bool IsCurrentThreadInCallback() const;
  // Waits until the given thread isn't running any of this gate's callbacks. Returns early when the
  // gate is closed, or when the given thread is itself waiting for the calling thread. Returns
  // false only on timeout.
  bool WaitForCallbacksOfThread(std::thread::id thread, milliseconds timeout);

  // Calls "wait", a function that blocks until the given thread has done something. A callback that
  // waits for another thread must call this function. If the other thread then closes the
  // callback's gate, the gate knows that the callback is waiting for this thread, and prevents a
  // deadlock.
  static void WaitFromCallback(std::thread::id thread, const std::function<void()>& wait);
  // Joins a thread. A callback must use this function instead of thread.join(). Otherwise, there
  // would be a deadlock if the joined thread closed the callback's gate: closing the gate waits for
  // the callback, and the callback waits for the thread.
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
