// Hole punching. A server sends each side the addresses of the other one. Both sides then send
// punch messages there, until they know that messages arrive in both directions. The same messages
// open routes on the local network.
#pragma once

#include <vector>

#include "uidl/link/link.h"

namespace uidl {

// Return the peer's local and public addresses from a server's punch request (MSG_P2P_PUNCH_TO).
std::vector<sockaddr_in> ReadLocalAddresses(const Message& punchRequest);
std::vector<sockaddr_in> ReadPublicAddresses(const Message& punchRequest);

// Punch messages have three commands: MSG_KNOCK, its answer MSG_KNOCK_R, and the answer to that,
// MSG_KNOCK_RR.
Message MakePunchMessage(Link& link, Command command);
void SendPunchMessage(Link& link, Command command, const Peer& to, uint16_t sequenceNumber = 0);
// Sends punch messages to all addresses of the peer that the server's punch request lists.
void PunchToListedAddresses(Link& link, const Message& punchRequest);
// Answers a punch message of the peer. Opens the route if the message is itself an answer, because
// messages then arrive in both directions.
void OnPunchMessage(Link& link, const Message& message, const Peer& from);

}  // namespace uidl
