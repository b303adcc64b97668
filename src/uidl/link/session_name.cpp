#include "uidl/link/session_name.h"

namespace uidl {

bool SessionName::IsIn(const Message& message) const {
  const auto isNamed = [&] {
    const auto given = message.SessionId();
    if (given == RandomId{}) return isShort.load();
    // Some peers know the long id, but use the short one in reliable messages.
    const bool mayBeShort = isShort || message.flags() & Message::kIsReliable;
    return given ? *given == id || (mayBeShort && *given == id.Short())
                 : isShort && message.Text(16, kUidLength) == uid;
  };
  // Punch messages of older peers have 16 bits of the id at offset 36, or 0.
  const auto isForAnother = [&] {
    const uint16_t given = message.Number16(36);
    return !message.SessionId() && given != 0 && given != id.Short().first;
  };
  switch (message.command()) {
    case MSG_DATA_FROM_CLIENT:
    case MSG_CLOSE_FROM_CLIENT:
    case MSG_ALIVE_FROM_CLIENT:
      return role == Role::kDevice && isNamed();
    case MSG_DATA_FROM_DEVICE:
    case MSG_CLOSE_FROM_DEVICE:
    case MSG_ALIVE_FROM_DEVICE:
      return role == Role::kClient && isNamed();
    case MSG_KNOCK:
    case MSG_KNOCK_R:
    case MSG_KNOCK_RR:
      return isNamed() && !isForAnother();
    case MSG_RLY_SESSION_START:
      // Older relays don't send the session's id. A device creates a new session for such a
      // message.
      return isNamed() && (message.SessionId() || role == Role::kClient);
    case MSG_RLY_DATA_IN1:
    case MSG_RLY_DATA_IN2:
    case MSG_RLY_CLOSE_IN1:
    case MSG_RLY_CLOSE_IN2:
    case MSG_RLY_ALIVE_IN1:
    case MSG_RLY_ALIVE_IN2: {
      const auto given = message.SessionId();
      return given ? given == id : relayId != 0 && message.Number16(12) == relayId;
    }
    default:
      return false;
  }
}

}  // namespace uidl
