// Clocks, random numbers and thread names. Durations and timeouts use the steady clock. Only
// timestamps use the wall clock, which can jump when somebody sets it.
#pragma once

#include <chrono>
#include <cstdint>

namespace base {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// Returns the time in milliseconds, for measuring durations. The value restarts at 0 every 49 days,
// but the unsigned difference between two values stays correct.
uint32_t clock_ms();

// Returns the milliseconds since 1970 (Unix time).
uint64_t WallClockMs();

// Returns an unpredictable number from 0 to INT_MAX, for ids that a peer must not be able to guess.
int RandomNumber();

// Sets the name under which debuggers and "top" show the calling thread. Only the first 15
// characters are used.
void NameCurrentThread(const char* name);

}  // namespace base
