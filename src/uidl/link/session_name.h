// How messages say which session they are about.
#pragma once

#include <atomic>
#include <string>
#include <utility>

#include "uidl/wire/message.h"

namespace uidl {

// Any thread may ask.
struct SessionName {
  SessionName(Role role, std::string uid, const RandomId& id)
      : role(role), uid(std::move(uid)), id(id) {}

  bool IsIn(const Message& message) const;

  const Role role;
  const std::string uid;
  const RandomId id;
  std::atomic<bool> isShort = false;  // the other end knows only 16 bits of the id
  std::atomic<uint16_t> relayId = 0;  // which a relay has given it
};

}  // namespace uidl
