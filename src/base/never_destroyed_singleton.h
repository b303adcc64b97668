#pragma once

namespace base {

// Returns the process's only object of type T, and creates it at the first call. Unlike an ordinary
// static object, it is never destroyed, so detached threads can use it until the process has ended.
template <class T>
T& NeverDestroyedSingleton() {
  static T& object = *new T;
  return object;
}

}  // namespace base
