// How much a way takes at once. More than that is lost on it, and again when it is repeated.
#pragma once

#include <cstddef>

#include "base/clock.h"

namespace p2p_link {

// Counts what becomes of the pieces that leave within one round trip, again and again. Some may be
// lost by chance: that changes nothing.
class SendLimit {
 public:
  using Time = base::Clock::time_point;

  explicit SendLimit(size_t most);

  size_t pieces() const { return static_cast<size_t>(pieces_); }

  void OnSent(Time now);
  void OnConfirmed();
  void OnLost(Time sent);
  // Whether more would have been sent.
  void SetReached(bool isReached) { isReached_ = isReached; }
  // Before pieces leave. After the patience it is known whether they have been lost. A way that is
  // full delays them.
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
  bool isNarrow_ = false;  // the way has lost too much before
  Sample sample_;
};

}  // namespace p2p_link
