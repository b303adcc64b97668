// Sets the function that is called with each new route of a session. The library accepts only one
// such callback in a process, so that callback passes each call on to the latest function.
#pragma once

#include <atomic>

#include "uidl_device.h"

inline void SetRouteObserver(void (*callback)(int path)) {
  static std::atomic<void (*)(int)> current;
  current = callback;
  UIDL_ConnModeChange_CallBack([](int, int path, int, void*) { current.load()(path); });
}
