#include "rux/core/version_rules.h"

#include <algorithm>

namespace rux {
namespace {

using namespace std::chrono_literals;

bool IsLostInVersionOne(const LossEvidence& packet, const RoundTrip& roundTrip) {
  return packet.laterTransmissions >= 2 && packet.age > std::max(50ms, roundTrip.shortest);
}

bool IsLostInVersionTwo(const LossEvidence& packet, const RoundTrip& roundTrip) {
  return (packet.laterTransmissions >= 2 && packet.sentEarlierBy > 100ms) ||
         (packet.laterTransmissions >= 1 && packet.sentEarlierBy > 200ms) ||
         packet.sentEarlierBy > std::max(100ms, 3 * roundTrip.latest);
}

constexpr VersionRules kOne{.version = Version::kOne,
                            .dataWindowSize = 8192,
                            .uncountedBufferSizes = 0,
                            .ackRequestInterval = 50ms,
                            .acksDelayNextRequest = false,
                            .minPauseBeforeRequest = 20ms,
                            .ackInterval = base::milliseconds::max(),
                            .acksGapsImmediately = false,
                            .ackRequestPacketInterval = 50ms,
                            .isLost = IsLostInVersionOne,
                            .countsEarlyPackets = false,
                            .initialRoundTripFactor = 2,
                            .zeroMeansNoLimit = true,
                            .closesRelayChannel = false,
                            .relayPairTimeout = 120s,
                            .thirdPeerResetsPair = false,
                            .punching = {.interval = 300ms,
                                         .timeout = 30s,
                                         .firstPortOffset = -5,
                                         .lastPortOffset = 19,
                                         .guessesHighBytes = true,
                                         .usesAnswerOfSecondPort = true},
                            .usesBigEndianBlockNumbers = true};

constexpr VersionRules kTwo{.version = Version::kTwo,
                            .dataWindowSize = 4096,
                            .uncountedBufferSizes = 3,
                            .ackRequestInterval = 25ms,
                            .acksDelayNextRequest = true,
                            .minPauseBeforeRequest = 10ms,
                            .ackInterval = 25ms,
                            .acksGapsImmediately = true,
                            .ackRequestPacketInterval = 25ms,
                            .isLost = IsLostInVersionTwo,
                            .countsEarlyPackets = true,
                            .initialRoundTripFactor = 1,
                            .zeroMeansNoLimit = false,
                            .closesRelayChannel = true,
                            .relayPairTimeout = 18s,
                            .thirdPeerResetsPair = true,
                            .punching = {.interval = 100ms,
                                         .timeout = 10s,
                                         .firstPortOffset = -4,
                                         .lastPortOffset = 9,
                                         .guessesHighBytes = false,
                                         .usesAnswerOfSecondPort = false},
                            .usesBigEndianBlockNumbers = false};

}  // namespace

const VersionRules& GetVersionRules(Version version) {
  return version == Version::kOne ? kOne : kTwo;
}

uint32_t HashRelayChannelName(const std::string& name, Version version) {
  auto key = static_cast<uint32_t>(name.size());
  for (const char c : name) {
    // Version 1 shifts a signed number, which fills the high bits with copies of the sign bit.
    const uint32_t high = version == Version::kOne
                              ? static_cast<uint32_t>(static_cast<int32_t>(key) >> 27)
                              : key >> 27;
    key = (key << 5) ^ high ^ static_cast<uint8_t>(c);
  }
  return key;
}

}  // namespace rux
