#include "p2p_link/bandwidth.h"

#include <cmath>
#include <utility>

namespace p2p_link {

std::optional<uint32_t> BandwidthReports::Update(uint32_t measured, base::Clock::time_point now) {
  constexpr double kStep = 0.05;
  constexpr std::chrono::seconds kSteadyTime{6};

  const double change = std::abs(double(measured) - reported_);
  if (change > kStep * reported_) {
    changed_ = now;
    // The first change after a raised report was caused by that report, so it isn't reported.
    if (std::exchange(raised_, false)) return std::nullopt;
    reported_ = measured;
    return reported_;
  }
  if (now - changed_ < kSteadyTime) return std::nullopt;
  if (std::exchange(raised_, false)) {
    changed_ = now;
    return std::nullopt;
  }
  raised_ = true;
  reported_ = static_cast<uint32_t>(reported_ * (1 + kStep));
  return reported_;
}

}  // namespace p2p_link
