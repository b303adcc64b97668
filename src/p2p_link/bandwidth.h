// What a device is told about the bandwidth of its link, so that it can choose its bit rate.
#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.h"

namespace p2p_link {

// Tells of every notable change and, on a steady link, tries whether more gets through.
class BandwidthReports {
 public:
  // Takes a measurement in bytes a second; the device is told what is returned, if anything.
  std::optional<uint32_t> Update(uint32_t measured, base::Clock::time_point now);

 private:
  uint32_t reported_ = 0;
  base::Clock::time_point changed_ = base::Clock::now();
  bool raised_ = false;  // on a guess
};

}  // namespace p2p_link
