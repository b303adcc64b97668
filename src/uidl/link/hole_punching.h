// Hole punching. A server sends the device's addresses to the client, and the client's addresses to
// the device. Both then send punch messages to these addresses, until they know that messages
// arrive in both directions. Punch messages also open routes on the local network.
#pragma once

#include <vector>

#include "uidl/link/link.h"

namespace uidl {

// A server starts hole punching by sending a punch request (MSG_P2P_PUNCH_TO). These functions
// return the peer's addresses that the request contains.
std::vector<sockaddr_in> ReadLocalAddresses(const Message& punchRequest);
std::vector<sockaddr_in> ReadPublicAddresses(const Message& punchRequest);

// "command" selects one of the three punch messages: MSG_KNOCK is the first message, MSG_KNOCK_R
// answers it, and MSG_KNOCK_RR answers MSG_KNOCK_R.
Message MakeHolePunchMessage(Link& link, Command command);
void SendHolePunchMessage(Link& link, Command command, const Peer& to, uint16_t sequenceNumber = 0);
// Sends punch messages to the addresses of the peer that the punch request contains.
void PunchHolesToListedAddresses(Link& link, const Message& punchRequest);
// Handles a punch message from the peer, and answers it unless it is MSG_KNOCK_RR. If the message
// is itself an answer, messages arrive in both directions, so the route is opened.
void AnswerHolePunchOrOpenRoute(Link& link, const Message& message, const Peer& from);

}  // namespace uidl
