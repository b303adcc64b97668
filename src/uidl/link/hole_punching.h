// Hole punching: servers tell two sides where the other one is, and both knock there until they know
// that they hear each other. On the local network they knock alike.
#pragma once

#include <vector>

#include "uidl/link/link.h"

namespace uidl {

// Where the other side is, in MSG_P2P_PUNCH_TO: at home and as it looks from outside.
std::vector<sockaddr_in> HomeAddresses(const Message& punch);
std::vector<sockaddr_in> OutsideAddresses(const Message& punch);

Message MakeKnock(Link& link, Command command);
void Knock(Link& link, Command command, const Peer& to, uint16_t sequence = 0);
// Wherever the message says that the other side is.
void KnockWhereToldTo(Link& link, const Message& punch);
// Answers a knock of the other side. What has gone there and back opens the road.
void OnKnock(Link& link, const Message& message, const Peer& from);

}  // namespace uidl
