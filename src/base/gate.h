// Guards callbacks, so that an object can be destroyed safely while other threads call it.
#pragma once

#include <functional>
#include <thread>
#include <vector>

#include "base/clock.h"

namespace base {

// Runs callbacks while it is open. Once CloseAndWait has returned true, no callback is running and
// none will start. When threads would wait for each other's callbacks in a circle, the gate doesn't
// wait, so that there is no deadlock. Any thread may call these functions.
class Gate {
 public:
  // Runs the callback "call" on this thread, unless the gate is closed.
  template <class Call>
  void RunIfOpen(const Call& call) {
    if (!EnterIfOpen()) return;
    call();
    Leave();
  }

  // Closes the gate and waits until the running callbacks have returned. Two kinds of callbacks are
  // not waited for, because that would be a deadlock: those that this thread is running itself, and
  // those that are waiting for this thread. Returns false if such a callback is still running.
  bool CloseAndWait();
  // Allows callbacks again. A CloseAndWait that is still waiting in another thread doesn't wait for
  // callbacks that start after this.
  void Open();

  // Returns whether the calling thread is running one of this gate's callbacks.
  bool IsCurrentThreadInside() const;
  // Waits until the given thread runs none of this gate's callbacks. Also stops waiting when the
  // gate is closed, or when the given thread is waiting for this one. Returns false on timeout.
  bool WaitUntilThreadLeaves(std::thread::id thread, milliseconds timeout);

  // Runs the function "wait", which blocks until the given thread has done something. Use this
  // instead of a plain wait inside a callback: if the given thread closes a gate meanwhile, it
  // doesn't wait for the callbacks of this thread, and a deadlock is avoided.
  static void WaitForThread(std::thread::id thread, const std::function<void()>& wait);
  static void Join(std::thread& thread) {
    WaitForThread(thread.get_id(), [&] { thread.join(); });
  }

 private:
  struct WaitingThreads;

  bool EnterIfOpen();
  void Leave();

  // Guarded by the mutex in WaitingThreads, which all gates share:
  bool closed_ = false;
  std::vector<std::thread::id> threadsInside_;
};

}  // namespace base
