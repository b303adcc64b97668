// Between threads that call back and an owner who wants to hear nothing more.
#pragma once

#include <functional>
#include <thread>
#include <vector>

#include "base/clock.h"

namespace base {

// Lets calls through until it is closed. Any thread may call.
class Gate {
 public:
  // Makes the call, unless the gate is closed.
  template <class Call>
  void Pass(const Call& call) {
    if (!Enter()) return;
    call();
    Leave();
  }

  // Waits for calls that are under way, but not for those that this thread is inside of, nor for one
  // that closes a gate itself and waits there for this thread. False when such a call goes on.
  bool Close();
  // Lets calls through again. Whoever still closes the gate doesn't wait for them.
  void Open();

  // Whether this thread is inside of a call.
  bool IsInside() const;
  // Waits until another isn't, but not for one that waits for this thread itself, nor once the gate is
  // closed. False when that takes longer than the limit.
  bool AwaitLeave(std::thread::id thread, milliseconds limit);

  // Waits for a thread in a way of the caller's. Gates that it closes meanwhile don't wait for this one.
  static void Await(std::thread::id thread, const std::function<void()>& wait);
  static void Join(std::thread& thread) {
    Await(thread.get_id(), [&] { thread.join(); });
  }

 private:
  struct Closers;

  bool Enter();
  void Leave();

  // Guarded by the mutex that all gates share:
  bool closed_ = false;
  std::vector<std::thread::id> inside_;
};

}  // namespace base
