#pragma once

namespace base {

// The process's one object of that type. It is never destroyed: threads that go on until the very end use
// it while static objects go.
template <class T>
T& Undying() {
  static T& object = *new T;
  return object;
}

}  // namespace base
