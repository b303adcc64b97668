#include "p2p_link/bandwidth.h"

#include <cmath>
#include <utility>

namespace p2p_link {

std::optional<uint32_t> BandwidthReporter::GetRateToReport(uint32_t measuredRate,
                                                           base::Clock::time_point now) {
  constexpr double kNotableChange = 0.05;
  constexpr std::chrono::seconds kProbeInterval{6};

  const double change = std::abs(double(measuredRate) - reportedRate_);
  if (change > kNotableChange * reportedRate_) {
    lastChange_ = now;
    // If the last report was deliberately too high, this change is the device's reaction to it.
    // Don't report it.
    if (std::exchange(isProbing_, false)) return std::nullopt;
    reportedRate_ = measuredRate;
    return reportedRate_;
  }
  if (now - lastChange_ < kProbeInterval) return std::nullopt;
  if (std::exchange(isProbing_, false)) {
    lastChange_ = now;
    return std::nullopt;
  }
  isProbing_ = true;
  reportedRate_ = static_cast<uint32_t>(reportedRate_ * (1 + kNotableChange));
  return reportedRate_;
}

}  // namespace p2p_link
