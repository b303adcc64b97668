// What applications choose for a stream.
#pragma once

#include <algorithm>

#include "rux.h"
#include "rux/core/rules.h"

namespace rux {

enum Channel { kMessages, kData };  // messages go first

constexpr size_t kLongestMessage = 64 << 20;

struct Options {
  RuxTcpCfg config;
  base::milliseconds connect{10'000};
  base::milliseconds silence{10'000};  // until the other end counts as gone
  base::milliseconds tick{3'000};  // without sending, until the dialling end shows that it is there
  base::milliseconds pause{5};     // between packets, or bursts of them
  size_t limit = 8 << 20;          // bytes of data that may wait or be on their way

  size_t LargestPayload() const {
    constexpr int kMost = 65'507;  // of UDP, less a relay's key
    return std::clamp<int>(config.maxDatagramSize, kHeadSize + 1, kMost - 4) - kHeadSize;
  }
  size_t Window(int channel) const {
    constexpr int kMost = 8192;  // that a receiver can hold
    return std::clamp(channel == kData ? config.dataWindowSize : config.msgWindowSize, 1, kMost);
  }
};

}  // namespace rux
