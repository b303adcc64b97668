// Puts packets on a connection.
#pragma once

#include <mutex>

#include "p2p_link/link/connection.h"
#include "p2p_link/link/message.h"

namespace p2p_link {

// Any thread may call. A payload that is too long for the peer goes in several packets, and nothing
// of this sender's comes between them. False when the connection has ended.
class PacketSender {
 public:
  bool Send(Connection& connection, const Packet& packet);
  // For a payload in front of which there is room for a head.
  bool SendInPlace(Connection& connection, const Packet& packet, std::span<uint8_t> payload);

 private:
  std::mutex mutex_;  // held while the pieces leave
};

}  // namespace p2p_link
