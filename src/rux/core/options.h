// The settings of a stream: those that the application can read and change (RuxTcpCfg), and
// internal ones.
#pragma once

#include <algorithm>

#include "rux.h"
#include "rux/core/version_rules.h"

namespace rux {

// Each stream has these two channels. Queued messages are sent before queued data.
enum Channel { kMessages, kData };

constexpr size_t kMaxMessageSize = 64 << 20;

struct Options {
  RuxTcpCfg config;
  base::milliseconds connectTimeout{10'000};
  // The connection counts as lost if nothing is received from the peer for this time.
  base::milliseconds receiveTimeout{10'000};
  // The initiator sends a keep-alive packet if it has sent nothing else for this time.
  base::milliseconds keepAliveInterval{3'000};
  // The pause between two packets or, at high rates, between two bursts of packets.
  base::milliseconds sendInterval{5};
  // While more bytes than this are queued or in flight, the stream accepts no further data.
  size_t sendBufferSize = 8 << 20;

  size_t MaxPayloadSize() const {
    constexpr int kMaxUdpPayload = 65'507;  // including the relay key, which has 4 bytes
    return std::clamp<int>(config.maxDatagramSize, kHeaderSize + 1, kMaxUdpPayload - 4) -
           kHeaderSize;
  }
  size_t WindowSizeInPackets(int channel) const {
    constexpr int kMaxWindowSize = 8192;  // receivers can't store more packets than this
    return std::clamp(channel == kData ? config.dataWindowSize : config.msgWindowSize, 1,
                      kMaxWindowSize);
  }
};

}  // namespace rux
