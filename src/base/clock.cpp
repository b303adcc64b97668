#include "base/clock.h"

#include <pthread.h>

#include <random>
#include <string>

namespace base {

uint32_t clock_ms() {
  return static_cast<uint32_t>(
      std::chrono::duration_cast<milliseconds>(Clock::now().time_since_epoch()).count());
}

uint64_t WallClockMs() {
  const auto sinceEpoch = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration_cast<milliseconds>(sinceEpoch).count();
}

int RandomNumber() {
  return static_cast<int>(std::random_device{}() & 0x7FFFFFFF);
}

void NameCurrentThread(const char* name) {
  pthread_setname_np(pthread_self(), std::string(name).substr(0, 15).c_str());
}

}  // namespace base
