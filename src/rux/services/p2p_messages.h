// The datagrams by which a broker introduces two clients to each other, and by which these open a
// way through their routers. Offsets from the start of the datagram:
//
//   10  u8  command << 2 | direction: 0 to the broker, 1 from it, 2 between clients
//   11      sender's address (16 bytes), which only the receiver knows: 0
//   27      key, which may fill its 51 bytes: "own name@other name" of the client whose it is
//   78      request (10): 0; 128 the sender's local address
//           peer (18): the other's public address, 94 its local one, 110 u8: both are in one network
//           punch (19), confirmation (20): u8 step
//
// Addresses are IPv4 ones in BSD layout.
#pragma once

#include <netinet/in.h>

#include <optional>
#include <string>
#include <string_view>

#include "rux/core/packet.h"

namespace rux {

struct P2pMessage {
  enum Command { kRequest = 10, kForget = 17, kPeer = 18, kPunch = 19, kConfirm = 20 };

  Command command;
  std::string key;
  sockaddr_in publicAddress{};
  sockaddr_in localAddress{};
  bool isSameNetwork = false;
  int step = 0;
};

std::string WriteP2pMessage(const P2pMessage& message, Version version);
// Of a foreign packet's payload; nothing when it is too short for its command, or of another one.
std::optional<P2pMessage> ReadP2pMessage(std::string_view payload);

bool IsForBroker(P2pMessage::Command command);
// "a@b" for "b@a"; empty without an "@".
std::string MirroredKey(const std::string& key);
// "1.2.3.4-5" for the log, where version 1 has ports above 32767 as negative numbers.
std::string AddressAndPort(const sockaddr_in& address, Version version);

}  // namespace rux
