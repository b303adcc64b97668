// Counts how many bytes a link sends and receives.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "base/clock.h"
#include "iot.h"

namespace p2p_link {

// Bytes can be counted from any thread. The other functions must not be called by several threads
// at the same time.
class Traffic {
 public:
  using Time = base::Clock::time_point;

  // Sets all counters to zero and starts the first interval.
  void RestartByteCounters(Time now);
  void CountReceivedBytes(size_t bytes) { received_.intervalBytes += bytes; }
  void CountSentBytes(size_t bytes) { sent_.intervalBytes += bytes; }

  // Ends the current interval, begins the next one, and returns the statistics of the interval that
  // has ended.
  iot_bandwidth_stat_t FinishStatisticsInterval(Time now);

 private:
  struct Direction {
    std::atomic<uint64_t> intervalBytes = 0;  // bytes since the current interval began
    uint64_t totalBytes = 0;
    std::array<int32_t, 10> rates{};  // bytes per second in the last intervals, newest first
    int32_t maxRate = 0;

    void ResetCounters();
    void EndInterval(base::milliseconds duration);
    int32_t AverageBytesPerSecond(base::milliseconds duration) const;
    int32_t MinBytesPerSecond(int intervalCount) const;
  };

  Time start_{};
  Time lastReport_{};
  int intervalCount_ = 0;
  Direction received_;
  Direction sent_;
};

}  // namespace p2p_link
