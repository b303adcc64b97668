// Prevents an object from being destroyed while another thread is running one of its callbacks.
#pragma once

#include <functional>
#include <thread>
#include <vector>

#include "base/clock.h"

namespace base {

// Runs callbacks until it is closed. An object closes its gate before it is destroyed, and the gate
// waits until the running callbacks have returned. If threads would wait for each other forever,
// the gate notices this and doesn't wait. All functions are thread-safe.
class Gate {
 public:
  // Runs the callback "call" on the calling thread, unless the gate is closed.
  template <class Call>
  void RunIfOpen(const Call& call) {
    if (!BeginCallbackIfOpen()) return;
    call();
    EndCallback();
  }

  // Closes the gate, and waits until its running callbacks have returned. Doesn't wait for a
  // callback that has called this function, or that is itself waiting for the calling thread: this
  // would be a deadlock. Returns false if such a callback is still running.
  bool CloseAndWaitForCallbacks();
  // Opens the gate again, so that it runs callbacks. Can be called while another thread is still
  // closing the gate: that thread waits only for the callbacks that had started before.
  void Open();

  // Returns whether the calling thread is running one of this gate's callbacks.
  bool IsCurrentThreadInCallback() const;
  // Waits until the given thread isn't running any of this gate's callbacks. Returns early when the
  // gate is closed, or when the given thread is itself waiting for the calling thread. Returns
  // false only on timeout.
  bool WaitForCallbacksOfThread(std::thread::id thread, milliseconds timeout);

  // Runs "wait", a function that blocks until the given thread has done something. A callback must
  // use this when it waits for another thread. Otherwise there would be a deadlock if the other
  // thread closed the callback's gate: each of them would wait for the other.
  static void WaitWithoutDeadlock(std::thread::id thread, const std::function<void()>& wait);
  // Joins a thread. Callbacks must use this instead of thread.join(), because the thread may be
  // closing the callback's gate and waiting for the callback.
  static void JoinWithoutDeadlock(std::thread& thread) {
    WaitWithoutDeadlock(thread.get_id(), [&] { thread.join(); });
  }

 private:
  struct WaitingThreads;

  bool BeginCallbackIfOpen();
  void EndCallback();

  // Guarded by the mutex in WaitingThreads, which all gates share:
  bool closed_ = false;
  std::vector<std::thread::id> threadsInside_;  // the thread of each running callback
};

}  // namespace base
