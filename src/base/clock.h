// Clocks, random numbers and thread names. Durations and timeouts use the steady clock. Only
// timestamps use the wall clock, which can jump when somebody sets it.
#pragma once

#include <chrono>
#include <cstdint>

namespace base {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// Returns the steady clock's milliseconds modulo 2^32. Differences of up to 49 days are correct.
uint32_t clock_ms();

// Returns the milliseconds since 1970 (Unix time).
uint64_t WallClockMs();

// Returns an unpredictable number from 0 to INT_MAX, for ids that a peer must not be able to guess.
int RandomNumber();

// Sets the calling thread's name, which debuggers and "top" show. Only the first 15 characters are
// used.
void NameThread(const char* name);

}  // namespace base
