// Decides which bandwidth a client reports to its device. The device uses it to choose its bit
// rate.
#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.h"

namespace p2p_link {

// Reports every change of the measured rate by more than 5 %. While the rate is steady, sometimes
// reports a slightly higher value, to find out whether the link can carry more.
class BandwidthReporter {
 public:
  // Handles a new measurement, in bytes per second. Returns the rate to report to the device, or
  // nullopt if nothing has to be reported.
  std::optional<uint32_t> GetRateToReport(uint32_t measuredRate, base::Clock::time_point now);

 private:
  uint32_t reportedRate_ = 0;
  base::Clock::time_point lastChange_ = base::Clock::now();
  bool isProbing_ = false;  // whether the last report was higher than the measured rate
};

}  // namespace p2p_link
