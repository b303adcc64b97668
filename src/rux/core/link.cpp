#include "rux/core/link.h"

namespace rux {

void Link::Send(Packet packet, const sockaddr_in& address) {
  packet.stream = stream;
  packet.relayKey = relayKey;
  outlet_.SendDatagram(WritePacket(packet, rules.version), relayKey ? relay : address);
  lastSend = now;
}

}  // namespace rux
