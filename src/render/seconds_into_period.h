#pragma once

#include <cmath>

#include "base/clock.h"

// Returns how many seconds of the current repetition have passed, for an animation that began at
// `start` and repeats every `period` seconds. The result stays exact even after days.
inline float SecondsIntoPeriod(base::Clock::time_point start, double period) {
  const std::chrono::duration<double> elapsed = base::Clock::now() - start;
  return static_cast<float>(std::fmod(elapsed.count(), period));
}
