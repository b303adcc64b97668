// The settings of a stream.
#pragma once

#include <algorithm>

#include "rux.h"
#include "rux/core/rules.h"

namespace rux {

enum Channel { kMessages, kData };  // messages are sent before data

constexpr size_t kLongestMessage = 64 << 20;

struct Options {
  RuxTcpCfg config;
  base::milliseconds connect{10'000};
  // The connection counts as lost if nothing is received from the peer for this time.
  base::milliseconds silence{10'000};
  // The initiator sends a keep-alive packet if it has sent nothing else for this time.
  base::milliseconds tick{3'000};
  base::milliseconds pause{5};  // between two packets, or between two bursts of packets
  // How many bytes of data can be queued or in flight before the stream accepts no more.
  size_t limit = 8 << 20;

  size_t LargestPayload() const {
    constexpr int kMost = 65'507;  // the last 4 of these bytes can be a relay key
    return std::clamp<int>(config.maxDatagramSize, kHeadSize + 1, kMost - 4) - kHeadSize;
  }
  size_t Window(int channel) const {
    constexpr int kMost = 8192;  // a receiver can't store more packets
    return std::clamp(channel == kData ? config.dataWindowSize : config.msgWindowSize, 1, kMost);
  }
};

}  // namespace rux
