// The ids that identify a session in messages.
#pragma once

#include <atomic>
#include <string>
#include <utility>

#include "uidl/wire/message.h"

namespace uidl {

// The ids of one session, and whether this side is the client or the device. Thread-safe.
struct SessionIdentity {
  SessionIdentity(Role role, std::string uid, const RandomId& id)
      : role(role), uid(std::move(uid)), id(id) {}

  // Returns whether the ids in a message are those of this session.
  bool IsMessageForSession(const Message& message) const;

  const Role role;
  const std::string uid;
  const RandomId id;
  std::atomic<bool> usesShortId = false;     // the peer knows only the lowest 16 bits of the id
  std::atomic<uint16_t> relaySessionId = 0;  // the id that the relay uses for this session, or 0
};

}  // namespace uidl
