#pragma once

#include <cmath>

#include "base/clock.h"

// How far a movement that repeats after so many seconds has come, in seconds: exact after days, too.
inline float Phase(base::Clock::time_point start, double period) {
  const std::chrono::duration<double> elapsed = base::Clock::now() - start;
  return static_cast<float>(std::fmod(elapsed.count(), period));
}
