// The settings of a stream.
#pragma once

#include <algorithm>

#include "rux.h"
#include "rux/core/version_rules.h"

namespace rux {

enum Channel { kMessages, kData };  // messages are sent before data

constexpr size_t kMaxMessageSize = 64 << 20;

struct Options {
  RuxTcpCfg config;
  base::milliseconds connectTimeout{10'000};
  // The connection counts as lost if nothing is received from the peer for this time.
  base::milliseconds receiveTimeout{10'000};
  // The initiator sends a keep-alive packet if it has sent nothing else for this time.
  base::milliseconds keepAliveInterval{3'000};
  base::milliseconds sendInterval{5};  // between two packets, or between two bursts of packets
  // How many bytes of data can be queued or in flight before the stream accepts no more.
  size_t sendBufferSize = 8 << 20;

  size_t MaxPayloadSize() const {
    constexpr int kMaxUdpPayload = 65'507;  // the last 4 of these bytes can be a relay key
    return std::clamp<int>(config.maxDatagramSize, kHeaderSize + 1, kMaxUdpPayload - 4) -
           kHeaderSize;
  }
  size_t WindowSize(int channel) const {
    constexpr int kMaxWindowSize = 8192;  // a receiver can't store more packets
    return std::clamp(channel == kData ? config.dataWindowSize : config.msgWindowSize, 1,
                      kMaxWindowSize);
  }
};

}  // namespace rux
