// What the other end of a session can do, by the versions that it tells. Which of them counts depends on
// the road.
#pragma once

#include <cstdint>

#include "uidl/wire/message.h"

namespace uidl {

// The better ones first.
enum class Road : uint8_t { kLan, kP2p, kRelay, kTcpRelay, kNone };

struct Abilities {
  uint32_t version = 0;               // of its kit
  uint8_t protocol = 0;               // of what it speaks
  bool readsPartlyScrambled = false;  // messages of which only the start is scrambled

  bool IsOldDevice(Road road) const {
    constexpr uint32_t kNewerVersion = 0x010D0500;
    constexpr uint8_t kNewerProtocol = 9;
    return road < Road::kRelay ? protocol < kNewerProtocol : version < kNewerVersion;
  }

  // Without a relay. Those have abilities of their own.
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
