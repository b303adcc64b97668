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
  // How many packets were sent after this one, up to the latest packet that has arrived.
  int64_t laterTransmissions;
  base::milliseconds age;  // time since the packet was sent
  // How much earlier this packet was sent than the packet that was used to measure the latest
  // round-trip time.
  base::milliseconds sentEarlierBy;
};

struct VersionRules {
  Version version;
  int dataWindowSize;  // in packets
  // When a stream checks whether its send buffer is full, it doesn't count queued data that fits
  // into the send window. The uncounted data can be at most this many times as large as the send
  // buffer. If this is 0, all queued data is counted.
  int uncountedBufferSizes;

  // A data packet requests an ack when the latest request is older than this.
  base::milliseconds ackRequestInterval;
  bool acksDelayNextRequest;  // ackRequestInterval also starts again when an ack arrives
  // The first data packet after a pause also requests an ack. Shorter interruptions than this don't
  // count as a pause.
  base::milliseconds minPauseBeforeRequest;

  // Minimum time between two acks that the peer hasn't requested. RuxTcpCfg::maxAckDelay can reduce
  // it.
  base::milliseconds ackInterval;
  bool acksGapsImmediately;                     // send an ack immediately when packets are missing
  base::milliseconds ackRequestPacketInterval;  // shortest time between two kAckRequest packets
  bool (*isLost)(const LossEvidence& packet, const RoundTrip& roundTrip);

  // Whether the rate control counts a packet as soon as it has arrived. If false, it counts the
  // packet only when all earlier packets have arrived, too.
  bool countsEarlyPackets;
  // Until data is acknowledged, a stream assumes the round-trip time of the handshake, multiplied
  // by this.
  int initialRoundTripFactor;
  bool zeroMeansNoLimit;  // a send buffer size of 0 means that the buffer is unlimited
  // Whether a stream closes its relay channel as soon as it has connected or failed to connect.
  bool closesRelayChannel;
  // A relay removes a pair of peers that hasn't used the relay for this time.
  base::milliseconds relayPairTimeout;
  // What a relay does when a third peer registers with the key of a pair. If true, the third peer
  // begins a new pair. If false, it replaces the second peer.
  bool thirdPeerResetsPair;

  struct {
    base::milliseconds interval, timeout;
    // Hole punching also tries the ports near the peer's known port. These two numbers are the
    // lowest and the highest difference from the known port.
    int firstPortOffset, lastPortOffset;
    // Whether to also try ports whose high byte differs from that of the known port. The packets
    // are then sent with short pauses between them.
    bool guessesHighBytes;
    bool usesAnswerOfSecondPort;
  } punching;

  bool usesBigEndianBlockNumbers;  // byte order of block numbers in multi-card streams
};

const VersionRules& GetVersionRules(Version version);

// Returns the key by which relays know the channel with this name.
uint32_t HashRelayChannelName(const std::string& name, Version version);

}  // namespace rux
