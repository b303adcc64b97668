// Times and waits. Waits are measured on the steady clock; the wall clock only marks packets.
#pragma once

#include <chrono>
#include <cstdint>

namespace base {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// Milliseconds of the steady clock, cut to 32 bits: good for differences of up to 49 days.
uint32_t clock_ms();

// Milliseconds since 1970.
uint64_t WallClockMs();

// An unpredictable number in the range of a non-negative int, for ids that a peer must not guess.
int RandomNumber();

// Names the calling thread for debuggers and "top"; at most 15 characters show.
void NameThread(const char* name);

}  // namespace base
