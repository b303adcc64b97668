// Limits how many fragments are in flight, so that a network path isn't overloaded.
#pragma once

#include <cstddef>

#include "base/clock.h"

namespace p2p_link {

// Counts the fragments that are lost in each round trip, and lowers the limit when there are too
// many. A few random losses don't change the limit.
class SendLimit {
 public:
  using Time = base::Clock::time_point;

  explicit SendLimit(size_t most);

  // Returns how many fragments may be in flight.
  size_t pieces() const { return static_cast<size_t>(pieces_); }

  void OnSent(Time now);
  void OnConfirmed();
  void OnLost(Time sent);
  // Records whether the number of fragments in flight has reached the limit. The limit only grows
  // while it is reached.
  void SetReached(bool isReached) { isReached_ = isReached; }
  // Lowers the limit if too many fragments were lost. Must be called before fragments are sent. A
  // fragment counts as lost after the timeout. Set isDelayed if the round trips have become much
  // longer, which shows that the path is overloaded.
  void Update(Time now, base::milliseconds patience, bool isDelayed);

 private:
  struct Sample {
    Time start{};
    Time end{};
    size_t sent = 0;
    size_t lost = 0;
  };

  const double most_;
  double pieces_;
  bool isReached_ = false;
  bool isNarrow_ = false;  // the path has been overloaded before
  Sample sample_;
};

}  // namespace p2p_link
