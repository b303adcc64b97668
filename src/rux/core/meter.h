// Measures how many bytes and packets are sent or received per second.
#pragma once

#include "rux/core/rules.h"

namespace rux {

class Meter {
 public:
  void Add(size_t bytes, Time now);

  int64_t bytesPerSecond() const { return rate_; }
  int packetsPerSecond() const { return packetsBefore_; }

 private:
  bool hasStarted_ = false;
  int64_t rate_ = 0;
  int64_t average_ = 0;  // bytes in a complete second, averaged over several seconds

  Time spanStart_, secondStart_;
  int64_t spanBytes_ = 0, secondBytes_ = 0;
  int packets_ = 0, packetsBefore_ = 0;
};

}  // namespace rux
