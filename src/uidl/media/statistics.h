// Counts the traffic of a media channel, and measures how quickly the peer answers.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <type_traits>

#include "av.h"
#include "base/clock.h"

namespace uidl {

// Counts the traffic of the last ten seconds, with one record for each second. The type Records is
// AV_ServerStatistics or AV_ClientStatistics.
template <class Records>
class Statistics {
 public:
  using OneSecondRecord = std::remove_extent_t<decltype(Records::seconds)>;

  const Records& records() const { return records_; }
  OneSecondRecord& currentSecond() { return records_.seconds[records_.current]; }

  // Returns whether the current second is over. The first call starts the first second.
  bool IsCurrentSecondOver(uint32_t nowMs) {
    if (currentSecond().start == 0) currentSecond().start = nowMs;
    return nowMs - currentSecond().start >= 1000;
  }
  void StartNextSecond(uint32_t nowMs) {
    records_.current = (records_.current + 1) % kSeconds;
    currentSecond() = {};
    currentSecond().start = nowMs;
  }

  void RecordRoundTrip(int ms) {
    const auto time = static_cast<uint16_t>(std::clamp(ms, 0, 0xffff));
    uint16_t& least = currentSecond().least_round_trip;
    least = least == 0 ? time : std::min(least, time);
    currentSecond().most_round_trip = std::max(currentSecond().most_round_trip, time);
  }

  // Replaces all records with those in the peer's report. Fields that the report doesn't contain
  // become 0.
  void ReadPeerReport(std::span<const uint8_t> report) {
    constexpr size_t kHeadSize = offsetof(Records, seconds);
    Records& records = records_;
    records = {};
    std::memcpy(&records, report.data(), std::min(report.size(), kHeadSize));
    records.count = std::min(records.count, kSeconds);
    records.current %= kSeconds;
    const size_t size = records.second_size;
    for (size_t i = 0, at = kHeadSize; i < records.count && at < report.size(); ++i, at += size) {
      std::memcpy(&records.seconds[i], &report[at],
                  std::min({size, sizeof(OneSecondRecord), report.size() - at}));
    }
  }

 private:
  static constexpr uint16_t kSeconds = 10;

  Records records_{.count = kSeconds,
                   .current = 0,
                   .mode = 3,
                   .second_size = sizeof(OneSecondRecord),
                   .seconds = {}};
};

using ServerStatistics = Statistics<AV_ServerStatistics>;
using ClientStatistics = Statistics<AV_ClientStatistics>;

// Determines how long to wait for an answer before a message is sent again. This timeout adapts to
// the measured round trips.
class ResponseTimeout {
 public:
  explicit ResponseTimeout(base::milliseconds start) : ms_(static_cast<int>(start.count())) {}

  base::milliseconds timeout() const { return base::milliseconds(ms_); }
  void AdaptTimeoutToRoundTrip(int ms) {
    if (ms > 0) ms_ = std::clamp((3 * std::min(ms, kMaxMs) + 17 * ms_ - 340) / 20 + 20, 10, kMaxMs);
  }

 private:
  static constexpr int kMaxMs = 6000;

  int ms_;
};

}  // namespace uidl
