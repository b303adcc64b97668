#pragma once

#include <cmath>

#include "base/clock.h"

// For an animation that repeats every `period` seconds: returns how many seconds of the current
// repetition have passed. The result stays exact even if the animation has been running for days.
inline float SecondsIntoPeriod(base::Clock::time_point start, double period) {
  const std::chrono::duration<double> elapsed = base::Clock::now() - start;
  return static_cast<float>(std::fmod(elapsed.count(), period));
}
