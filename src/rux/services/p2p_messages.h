// The messages for hole punching. A broker sends two clients the address of their peer, and the
// clients then punch holes into their routers. Layout of a datagram:
//
//    0       header of a packet (10 bytes)
//   10  u8   command << 2 | direction: 0 to the broker, 1 from the broker, 2 between clients
//   11       16 zero bytes
//   27       key, up to 51 bytes: the names of both clients with "@" between them. The first name
//            is the sender's in messages to the broker, and the receiver's in all other messages
//   78       depends on the command:
//
//   request (10)                    128      local address of the sender
//   peer address (18)                78      public address of the peer
//                                    94      local address of the peer
//                                   110  u8  1 if both clients are in the same network
//   punch (19), confirmation (20)    78  u8  step
//
// An address has 16 bytes: the length 16, the address family 2, the port (2 bytes), the IPv4
// address and 8 zero bytes.
#pragma once

#include <netinet/in.h>

#include <optional>
#include <string>
#include <string_view>

#include "rux/core/packet.h"

namespace rux {

struct P2pMessage {
  enum Command { kRequest = 10, kRemoveClient = 17, kPeerAddress = 18, kPunch = 19, kConfirm = 20 };

  Command command;
  std::string key;
  sockaddr_in publicAddress{};
  sockaddr_in localAddress{};
  bool isSameNetwork = false;
  int step = 0;
};

std::string EncodeP2pMessage(const P2pMessage& message, Version version);
// Reads a message from the payload of a packet. Returns nullopt if the command is unknown or if the
// payload is too short for it.
std::optional<P2pMessage> DecodeP2pMessage(std::string_view payload);

bool IsForBroker(P2pMessage::Command command);
// Returns the key of a client's peer, for example "b@a" for "a@b". Returns an empty string if the
// key contains no "@".
std::string GetPeerKey(const std::string& key);
// Returns the address and port as text for the log, such as "1.2.3.4-5". In version 1, ports above
// 32767 appear as negative numbers.
std::string FormatAddress(const sockaddr_in& address, Version version);

}  // namespace rux
