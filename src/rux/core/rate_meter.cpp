#include "rux/core/rate_meter.h"

namespace rux {

using base::milliseconds;

void RateMeter::AddPacket(size_t bytes, Time now) {
  if (!hasStarted_) {
    hasStarted_ = true;
    intervalStart_ = secondStart_ = now;
    return;
  }
  intervalBytes_ += static_cast<int64_t>(bytes);
  secondBytes_ += static_cast<int64_t>(bytes);
  ++packetsThisSecond_;
  const auto span = std::chrono::duration_cast<milliseconds>(now - intervalStart_);
  if (span >= milliseconds(50)) {
    const int64_t current = intervalBytes_ * 1000 / span.count();
    if (bytesPerSecond_ <= 0) bytesPerSecond_ = current;
    bytesPerSecond_ = averagePerSecond_ > 0 ? (bytesPerSecond_ + current + averagePerSecond_) / 3
                                            : (bytesPerSecond_ + current) / 2;
    intervalBytes_ = 0;
    intervalStart_ = now;
  }
  if (now - secondStart_ >= milliseconds(1000)) {
    averagePerSecond_ =
        averagePerSecond_ == 0 ? secondBytes_ : (averagePerSecond_ + secondBytes_) / 2;
    packetsLastSecond_ = packetsThisSecond_;
    secondBytes_ = packetsThisSecond_ = 0;
    secondStart_ = now;
  }
}

}  // namespace rux
