// How fast a stream may send, by what its acks tell: how long they took and what got lost.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/clock.h"

namespace rux {

class RateControl {
 public:
  int64_t bytesPerSecond() const { return rate_; }
  base::milliseconds shortestRoundTrip() const { return shortest_; }
  // A loss counts only in the round in which the packet was sent.
  int round() const { return round_; }

  void OnRoundTrip(base::milliseconds time);
  void OnSent(size_t bytes) { sent_ += bytes; }
  void OnLost(size_t bytes, int round);
  void OnNothingToSend() { hadNothingToSend_ = true; }
  void OnAck(size_t bytes, base::Clock::time_point now);

 private:
  static constexpr int64_t kLowest = 10 * 1024;
  static constexpr int64_t kHighest = 800 * 1024 * 1024;
  enum class Phase {
    kStart,   // grows with what arrives
    kSearch,  // grows evenly up to the rate that was too much
    kSteady,  // changes once a round trip
  };

  bool IsTooFast() const;
  void StartRound(base::Clock::time_point now);

  Phase phase_ = Phase::kStart;
  int64_t rate_ = 15 * 1024;
  int64_t ceiling_ = kHighest;
  base::milliseconds roundTrip_{1000};
  base::milliseconds shortest_{1000};

  int round_ = 0;
  base::Clock::time_point roundStart_;
  size_t sent_ = 0;
  size_t lost_ = 0;
  int late_ = 0;
  bool hadNothingToSend_ = false;
};

}  // namespace rux
