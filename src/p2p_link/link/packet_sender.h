#pragma once

#include <mutex>

#include "p2p_link/link/connection.h"
#include "p2p_link/link/message.h"

namespace p2p_link {

// Sends packets over connections. If a payload is too long for the peer, splits it into several
// packets and sends no other packet between them. The functions can be called from any thread. They
// return false if the connection is closed.
class PacketSender {
 public:
  bool Send(Connection& connection, const Packet& packet);
  // Sends the packet with this payload, but doesn't copy the payload. The 32 bytes of memory before
  // the payload must be writable, because the packet's header is written there.
  bool SendWithoutCopy(Connection& connection, const Packet& packet, std::span<uint8_t> payload);

 private:
  std::mutex mutex_;  // locked until all packets of a payload are sent
};

}  // namespace p2p_link
