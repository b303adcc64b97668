// Limits how many fragments are in flight, which means sent but not yet acknowledged. Otherwise, a
// sender could overload the network.
#pragma once

#include <cstddef>

#include "base/clock.h"

namespace p2p_link {

// Limits how many fragments can be in flight. Lowers this limit if too many fragments are lost in a
// round trip. A few random losses don't change the limit.
class CongestionWindow {
 public:
  using Time = base::Clock::time_point;

  explicit CongestionWindow(size_t maxFragments);

  size_t maxFragmentsInFlight() const { return static_cast<size_t>(maxInFlight_); }

  void OnFragmentSent(Time now);
  void OnFragmentAcknowledged();
  void OnFragmentLost(Time sentAt);
  // Sets whether the number of fragments in flight has reached the limit. The limit grows only
  // while this is true.
  void SetFragmentLimitReached(bool isReached) { isLimitReached_ = isReached; }
  // Lowers the limit if too many fragments were lost. Must be called before fragments are sent. If
  // round trips take much longer than in the beginning, hasLongRoundTrips must be true. Fewer
  // losses are then tolerated.
  void LowerFragmentLimitAfterLosses(Time now, base::milliseconds lossTimeout,
                                     bool hasLongRoundTrips);

 private:
  // The numbers of fragments that were sent and lost during a period of about one round trip.
  struct Sample {
    Time start{};
    Time end{};
    size_t sentCount = 0;
    size_t lostCount = 0;
  };

  const double upperLimit_;
  double maxInFlight_;
  bool isLimitReached_ = false;
  bool hasLostTooMuch_ = false;  // whether the limit has ever been lowered
  Sample sample_;
};

}  // namespace p2p_link
