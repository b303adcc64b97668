// The differences between the two versions of the protocol, apart from their packet formats and
// their rate controls.
#pragma once

#include "base/clock.h"
#include "rux/core/packet.h"

namespace rux {

using Time = base::Clock::time_point;

struct RoundTrip {
  base::milliseconds latest{1000};
  base::milliseconds shortest{1000};
};

// Describes a packet that hasn't arrived although packets that were sent later have. The packet is
// either lost or delayed.
struct LossEvidence {
  // How many transmissions after this packet the latest packet that has arrived was sent.
  int64_t laterTransmissions;
  base::milliseconds age;  // time since the packet was sent
  // How much earlier it was sent than the packet that gave the latest round-trip time.
  base::milliseconds sentEarlierBy;
};

struct VersionRules {
  Version version;
  int dataWindowSize;  // in packets
  // How much data can be queued without counting against the send buffer, as a multiple of the
  // buffer's size. This way, there is always enough data to send.
  int uncountedBufferSizes;

  // A data packet requests an ack when the latest request is older than this.
  base::milliseconds ackRequestInterval;
  bool acksDelayNextRequest;  // received acks restart this interval, too
  // The first data packet after a pause also requests an ack. A pause lasts at least the shortest
  // round-trip time, limited to the range from this value to 20 ms.
  base::milliseconds minPauseBeforeRequest;

  // Shortest time between acks that weren't requested. RuxTcpCfg::maxAckDelay can reduce it.
  base::milliseconds ackInterval;
  bool acksGapsAtOnce;                          // send an ack at once when packets are missing
  base::milliseconds ackRequestPacketInterval;  // shortest time between two kAckRequest packets
  bool (*isLost)(const LossEvidence& packet, const RoundTrip& roundTrip);

  // Whether the rate control counts packets that have arrived before an earlier, missing packet.
  bool countsEarlyPackets;
  // The first round-trip time is the handshake's, multiplied by this.
  int initialRoundTripFactor;
  bool zeroMeansNoLimit;    // a send buffer size of 0 means that the buffer is unlimited
  bool closesRelayChannel;  // a stream closes its relay channel when it no longer needs it
  // A relay removes a pair of peers that was unused for this time.
  base::milliseconds relayPairTimeout;
  // What a relay does when a third peer registers with the key of a pair. If true, the third peer
  // begins a new pair. If false, it replaces the second peer.
  bool thirdPeerResetsPair;

  struct {
    base::milliseconds interval, timeout;
    // Hole punching also tries ports near the peer's known port, from the first to the last offset.
    int firstPortOffset, lastPortOffset;
    // Whether to also try ports that differ in the high byte, with short pauses between the
    // packets.
    bool guessesHighBytes;
    bool usesAnswerOfSecondPort;
  } punching;

  bool usesBigEndianFragmentNumbers;  // in multi-card streams
};

const VersionRules& GetVersionRules(Version version);

// Returns the key by which relays know the channel with this name.
uint32_t HashRelayChannelName(const std::string& name, Version version);

}  // namespace rux
