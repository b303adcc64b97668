#include "uidl/link/session_identity.h"

namespace uidl {

bool SessionIdentity::IsMessageForSession(const Message& message) const {
  const auto hasMatchingId = [&] {
    const auto messageId = message.SessionId();
    if (messageId == RandomId{}) return usesShortId.load();
    // Some peers know the complete id, but use its short form in reliable messages.
    const bool mayBeShort = usesShortId || message.flags() & Message::kIsReliable;
    return messageId ? *messageId == id || (mayBeShort && *messageId == id.ToShortId())
                     : usesShortId && message.Text(16, kUidLength) == uid;
  };
  // Punch messages of older peers have the lowest 16 bits of the session's id at offset 36, or 0 if
  // they contain no id.
  const auto hasOtherShortId = [&] {
    const uint16_t shortId = message.Number16(36);
    return !message.SessionId() && shortId != 0 && shortId != id.ToShortId().first;
  };
  switch (message.command()) {
    case MSG_DATA_FROM_CLIENT:
    case MSG_CLOSE_FROM_CLIENT:
    case MSG_ALIVE_FROM_CLIENT:
      return role == Role::kDevice && hasMatchingId();
    case MSG_DATA_FROM_DEVICE:
    case MSG_CLOSE_FROM_DEVICE:
    case MSG_ALIVE_FROM_DEVICE:
      return role == Role::kClient && hasMatchingId();
    case MSG_KNOCK:
    case MSG_KNOCK_R:
    case MSG_KNOCK_RR:
      return hasMatchingId() && !hasOtherShortId();
    case MSG_RLY_SESSION_START:
      // Messages from older relays contain no session id. For a device, such a message never
      // belongs to an existing session, but opens a new one.
      return hasMatchingId() && (message.SessionId() || role == Role::kClient);
    case MSG_RLY_DATA_IN1:
    case MSG_RLY_DATA_IN2:
    case MSG_RLY_CLOSE_IN1:
    case MSG_RLY_CLOSE_IN2:
    case MSG_RLY_ALIVE_IN1:
    case MSG_RLY_ALIVE_IN2: {
      const auto messageId = message.SessionId();
      return messageId ? messageId == id
                       : relaySessionId != 0 && message.Number16(12) == relaySessionId;
    }
    default:
      return false;
  }
}

}  // namespace uidl
