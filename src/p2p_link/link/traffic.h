// How much a link carries.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "base/clock.h"
#include "iot.h"

namespace p2p_link {

// Any thread may count; one reports.
class Traffic {
 public:
  using Time = base::Clock::time_point;

  // Counts anew.
  void Start(Time now);
  void AddReceived(size_t bytes) { received_.counted += bytes; }
  void AddSent(size_t bytes) { sent_.counted += bytes; }

  // Ends an interval.
  iot_bandwidth_stat_t Report(Time now);

 private:
  struct Way {
    std::atomic<uint64_t> counted = 0;  // in this interval
    uint64_t total = 0;
    std::array<int32_t, 10> rates{};  // of the last intervals, the newest first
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
