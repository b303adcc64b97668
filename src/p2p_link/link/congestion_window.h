// Limits how many fragments are in flight, so that a network path isn't overloaded.
#pragma once

#include <cstddef>

#include "base/clock.h"

namespace p2p_link {

// Counts the fragments that are lost in each round trip, and lowers the limit when there are too
// many. A few random losses don't change the limit.
class CongestionWindow {
 public:
  using Time = base::Clock::time_point;

  explicit CongestionWindow(size_t upperLimit);

  // Returns how many fragments may be in flight.
  size_t maxFragmentsInFlight() const { return static_cast<size_t>(maxInFlight_); }

  void OnFragmentSent(Time now);
  void OnFragmentAcknowledged();
  void OnFragmentLost(Time sentAt);
  // Records whether the number of fragments in flight has reached the limit. The limit only grows
  // while it is reached.
  void SetFull(bool isFull) { isFull_ = isFull; }
  // Lowers the limit if too many fragments were lost. Must be called before fragments are sent. A
  // fragment counts as lost after the timeout. Set isDelayed if the round trips have become much
  // longer, which shows that the path is overloaded.
  void AdjustToLosses(Time now, base::milliseconds lossTimeout, bool isDelayed);

 private:
  struct Sample {
    Time start{};
    Time end{};
    size_t sentCount = 0;
    size_t lostCount = 0;
  };

  const double upperLimit_;
  double maxInFlight_;
  bool isFull_ = false;
  bool hasLostTooMuch_ = false;  // the path has been overloaded before
  Sample sample_;
};

}  // namespace p2p_link
