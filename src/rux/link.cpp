#include "rux/link.h"

namespace rux {

void Link::Send(Packet packet, const sockaddr_in& address) {
  packet.stream = stream;
  packet.relayKey = relayKey;
  socket_.Send(WritePacket(packet, version), address);
  lastSend = base::Clock::now();
}

}  // namespace rux
