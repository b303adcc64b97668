// Measures how many bytes and packets are sent or received per second. Only AddPacket updates the
// results, so they don't return to 0 when the traffic stops.
#pragma once

#include "rux/core/version_rules.h"

namespace rux {

class RateMeter {
 public:
  void AddPacket(size_t bytes, Time now);

  int64_t bytesPerSecond() const { return bytesPerSecond_; }
  int packetsPerSecond() const { return packetsLastSecond_; }

 private:
  bool hasStarted_ = false;
  int64_t bytesPerSecond_ = 0;
  int64_t averagePerSecond_ = 0;  // bytes per second, averaged over several seconds

  Time intervalStart_, secondStart_;
  int64_t intervalBytes_ = 0, secondBytes_ = 0;
  int packetsThisSecond_ = 0, packetsLastSecond_ = 0;
};

}  // namespace rux
