// Who hears how sessions go. The kit takes such a callback only once in a process.
#pragma once

#include <atomic>

#include "uidl_device.h"

inline void HearRoads(void (*callback)(int path)) {
  static std::atomic<void (*)(int)> current;
  current = callback;
  UIDL_ConnModeChange_CallBack([](int, int path, int, void*) { current.load()(path); });
}
