// Hole punching. A server sends the device's addresses to the client, and the client's addresses to
// the device. Both then send punch messages to these addresses, until they know that messages
// arrive in both directions. Punch messages also open routes on the local network.
#pragma once

#include <vector>

#include "uidl/link/link.h"

namespace uidl {

// These functions return the peer's local or public addresses from a punch request
// (MSG_P2P_PUNCH_TO), with which a server starts hole punching.
std::vector<sockaddr_in> ReadLocalAddresses(const Message& punchRequest);
std::vector<sockaddr_in> ReadPublicAddresses(const Message& punchRequest);

// Punch messages have three commands: the first message is MSG_KNOCK, its answer is MSG_KNOCK_R,
// and the answer to MSG_KNOCK_R is MSG_KNOCK_RR.
Message MakeHolePunchMessage(Link& link, Command command);
void SendHolePunchMessage(Link& link, Command command, const Peer& to, uint16_t sequenceNumber = 0);
// Sends punch messages to the peer's addresses that a punch request contains.
void PunchHolesToListedAddresses(Link& link, const Message& punchRequest);
// Answers a punch message from the peer. If the message is itself an answer, messages arrive in
// both directions, so this function also opens the route.
void AnswerHolePunchOrOpenRoute(Link& link, const Message& message, const Peer& from);

}  // namespace uidl
