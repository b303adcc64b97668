// The abilities of a session's peer. They follow from the versions of its library and its protocol.
#pragma once

#include <cstdint>

#include "uidl/wire/message.h"

namespace uidl {

// The types of routes to a peer, the best one first.
enum class Road : uint8_t { kLan, kP2p, kRelay, kTcpRelay, kNone };

struct Abilities {
  uint32_t version = 0;               // version of the peer's library
  uint8_t protocol = 0;               // version of the peer's protocol
  bool readsPartlyScrambled = false;  // can read messages of which only the start is scrambled

  bool IsOldDevice(Road road) const {
    constexpr uint32_t kNewerVersion = 0x010D0500;
    constexpr uint8_t kNewerProtocol = 9;
    return road < Road::kRelay ? protocol < kNewerProtocol : version < kNewerVersion;
  }

  // Returns whether the peer accepts reliable messages on a direct route. On a relayed route, this
  // depends on the relay instead.
  bool TakesReliable(Road road, Role own) const {
    constexpr uint32_t kOldVersion = 0x010D09FF;
    constexpr uint8_t kNewerProtocol = 10;
    const bool isOldDevice = own == Role::kClient && road != Road::kLan && version <= kOldVersion;
    return protocol >= kNewerProtocol && !isOldDevice;
  }
  bool TakesReliableWithLongIds() const {
    constexpr uint8_t kNewerProtocol = 11;
    return protocol >= kNewerProtocol;
  }
};

}  // namespace uidl
