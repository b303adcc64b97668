// Sends packets over connections.
#pragma once

#include <mutex>

#include "p2p_link/link/connection.h"
#include "p2p_link/link/message.h"

namespace p2p_link {

// Splits a payload that is too long for the peer into several packets. No other packet of this
// sender is sent between them. Any thread may call. All functions return false if the connection is
// closed.
class PacketSender {
 public:
  bool Send(Connection& connection, const Packet& packet);
  // Sends the packet with this payload, without copying the payload. The bytes in front of the
  // payload must be writable, because the packet's header is put there.
  bool SendWithoutCopy(Connection& connection, const Packet& packet, std::span<uint8_t> payload);

 private:
  std::mutex mutex_;  // locked while all packets of a payload are sent
};

}  // namespace p2p_link
