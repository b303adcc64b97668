#include "rux/core/rules.h"

#include <algorithm>

namespace rux {
namespace {

using namespace std::chrono_literals;

bool IsLostOne(const Overtaking& packet, const RoundTrip& roundTrip) {
  return packet.later >= 2 && packet.age > std::max(50ms, roundTrip.shortest);
}

bool IsLostTwo(const Overtaking& packet, const RoundTrip& roundTrip) {
  return (packet.later >= 2 && packet.lead > 100ms) || (packet.later >= 1 && packet.lead > 200ms) ||
         packet.lead > std::max(100ms, 3 * roundTrip.latest);
}

constexpr Rules kOne{.version = Version::kOne,
                     .dataWindow = 8192,
                     .reserve = 0,
                     .sinceRequest = 50ms,
                     .acksCountAsRequests = false,
                     .sinceSent = 20ms,
                     .ackPause = base::milliseconds::max(),
                     .gapsHurry = false,
                     .notifyPause = 50ms,
                     .isLost = IsLostOne,
                     .runsCountAsProgress = false,
                     .firstRoundTrip = 2,
                     .zeroIsNoLimit = true,
                     .closesRelayChannel = false,
                     .relayLife = 120s,
                     .thirdEndResetsPair = false,
                     .punching = {.pass = 300ms,
                                  .limit = 30s,
                                  .firstPort = -5,
                                  .lastPort = 19,
                                  .guessesHighBytes = true,
                                  .usesSecondAnswer = true},
                     .bigEndianPieces = true};

constexpr Rules kTwo{.version = Version::kTwo,
                     .dataWindow = 4096,
                     .reserve = 3,
                     .sinceRequest = 25ms,
                     .acksCountAsRequests = true,
                     .sinceSent = 10ms,
                     .ackPause = 25ms,
                     .gapsHurry = true,
                     .notifyPause = 25ms,
                     .isLost = IsLostTwo,
                     .runsCountAsProgress = true,
                     .firstRoundTrip = 1,
                     .zeroIsNoLimit = false,
                     .closesRelayChannel = true,
                     .relayLife = 18s,
                     .thirdEndResetsPair = true,
                     .punching = {.pass = 100ms,
                                  .limit = 10s,
                                  .firstPort = -4,
                                  .lastPort = 9,
                                  .guessesHighBytes = false,
                                  .usesSecondAnswer = false},
                     .bigEndianPieces = false};

}  // namespace

const Rules& RulesOf(Version version) {
  return version == Version::kOne ? kOne : kTwo;
}

uint32_t ChannelKey(const std::string& name, Version version) {
  auto key = static_cast<uint32_t>(name.size());
  for (const char c : name) {
    // Version 1 uses a signed shift, which fills the high bits with the sign.
    const uint32_t high = version == Version::kOne
                              ? static_cast<uint32_t>(static_cast<int32_t>(key) >> 27)
                              : key >> 27;
    key = (key << 5) ^ high ^ static_cast<uint8_t>(c);
  }
  return key;
}

}  // namespace rux
