#include "rux/core/meter.h"

namespace rux {

using base::milliseconds;

void Meter::Add(size_t bytes, Time now) {
  if (!hasStarted_) {
    hasStarted_ = true;
    spanStart_ = secondStart_ = now;
    return;
  }
  spanBytes_ += static_cast<int64_t>(bytes);
  secondBytes_ += static_cast<int64_t>(bytes);
  ++packets_;
  const auto span = std::chrono::duration_cast<milliseconds>(now - spanStart_);
  if (span >= milliseconds(50)) {
    const int64_t current = spanBytes_ * 1000 / span.count();
    if (rate_ <= 0) rate_ = current;
    rate_ = average_ > 0 ? (rate_ + current + average_) / 3 : (rate_ + current) / 2;
    spanBytes_ = 0;
    spanStart_ = now;
  }
  if (now - secondStart_ >= milliseconds(1000)) {
    average_ = average_ == 0 ? secondBytes_ : (average_ + secondBytes_) / 2;
    packetsBefore_ = packets_;
    secondBytes_ = packets_ = 0;
    secondStart_ = now;
  }
}

}  // namespace rux
