// Where the versions of the kit differ, beside their packets and rate controls.
#pragma once

#include "base/clock.h"
#include "rux/core/packet.h"

namespace rux {

using Time = base::Clock::time_point;

struct RoundTrip {
  base::milliseconds latest{1000};
  base::milliseconds shortest{1000};
};

// What speaks for a packet's loss.
struct Overtaking {
  int64_t later;            // transmissions after it of which the latest has arrived
  base::milliseconds age;   // since it was sent
  base::milliseconds lead;  // over the one that gave the last round trip, when they were sent
};

struct Rules {
  Version version;
  int dataWindow;  // packets
  int reserve;     // times the limit: data that waits so that there is always something to send

  // A packet asks for an ack when that much time has gone by.
  base::milliseconds sinceRequest;
  bool acksCountAsRequests;
  base::milliseconds sinceSent;  // or the shortest round trip, up to 20 ms

  base::milliseconds ackPause;  // between acks that nobody asked for, unless the stream wants less
  bool gapsHurry;               // an ack that tells of a new gap goes out at once
  base::milliseconds notifyPause;
  bool (*isLost)(const Overtaking& packet, const RoundTrip& roundTrip);

  bool runsCountAsProgress;      // for the rate
  int firstRoundTrip;            // times the one of the handshake
  bool zeroIsNoLimit;            // of data that waits
  bool closesRelayChannel;       // once a stream needs it no more
  base::milliseconds relayLife;  // of a pair that nobody uses
  bool thirdEndResetsPair;       // otherwise it takes the place of the second one

  struct {
    base::milliseconds pass, limit;
    int firstPort, lastPort;  // that are guessed, seen from the known one
    bool guessesHighBytes;    // too, and rests between guesses
    bool usesSecondAnswer;
  } punching;

  bool bigEndianPieces;  // of streams over several cards
};

const Rules& RulesOf(Version version);

// By which relays know a channel.
uint32_t ChannelKey(const std::string& name, Version version);

}  // namespace rux
