// The features that a session's peer supports. They depend on the versions of the peer's library
// and protocol.
#pragma once

#include <cstdint>

#include "uidl/wire/message.h"

namespace uidl {

// The types of routes to a peer, the best one first.
enum class RouteKind : uint8_t { kLan, kP2p, kRelay, kTcpRelay, kNone };

struct PeerAbilities {
  uint32_t libraryVersion = 0;            // for example 0x010D0500 for version 1.13.5; 0 if unknown
  uint8_t protocolVersion = 0;            // 0 if unknown
  bool acceptsPartialScrambling = false;  // can read messages of which only the start is scrambled

  bool IsOldDevice(RouteKind route) const {
    constexpr uint32_t kFirstNewVersion = 0x010D0500;
    constexpr uint8_t kFirstNewProtocol = 9;
    return route < RouteKind::kRelay ? protocolVersion < kFirstNewProtocol
                                     : libraryVersion < kFirstNewVersion;
  }

  // Returns whether the peer accepts reliable messages on this direct route. Must not be called for
  // a relayed route, where only the relay decides whether reliable messages are possible.
  bool PeerAcceptsReliableMessages(RouteKind route, Role ownRole) const {
    constexpr uint32_t kLastOldVersion = 0x010D09FF;
    constexpr uint8_t kFirstReliableProtocol = 10;
    const bool isOldDevice =
        ownRole == Role::kClient && route != RouteKind::kLan && libraryVersion <= kLastOldVersion;
    return protocolVersion >= kFirstReliableProtocol && !isOldDevice;
  }
  bool PeerReadsFullIdInReliableMessages() const {
    constexpr uint8_t kFirstLongIdProtocol = 11;
    return protocolVersion >= kFirstLongIdProtocol;
  }
};

}  // namespace uidl
