#pragma once

namespace base {

// Returns the process's only object of type T, which is created by the first call. Unlike a static
// object it is never destroyed, because detached threads may still use it while the process exits.
template <class T>
T& NeverDestroyedSingleton() {
  static T& object = *new T;
  return object;
}

}  // namespace base
