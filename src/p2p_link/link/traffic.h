// Counts how many bytes a link sends and receives.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "base/clock.h"
#include "iot.h"

namespace p2p_link {

// Any thread may count bytes. Only one thread may call the other functions.
class Traffic {
 public:
  using Time = base::Clock::time_point;

  // Sets all counters to zero and starts the first interval.
  void Start(Time now);
  void AddReceived(size_t bytes) { received_.counted += bytes; }
  void AddSent(size_t bytes) { sent_.counted += bytes; }

  // Ends the current interval and returns the statistics.
  iot_bandwidth_stat_t Report(Time now);

 private:
  struct Way {
    std::atomic<uint64_t> counted = 0;  // bytes since the current interval began
    uint64_t total = 0;
    std::array<int32_t, 10> rates{};  // bytes per second in the last intervals, newest first
    int32_t most = 0;

    void Clear();
    void EndInterval(base::milliseconds length);
    int32_t Average(base::milliseconds age) const;
    int32_t Least(int intervals) const;
  };

  Time start_{};
  Time last_{};
  int intervals_ = 0;
  Way received_;
  Way sent_;
};

}  // namespace p2p_link
