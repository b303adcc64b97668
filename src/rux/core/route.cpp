#include "rux/core/route.h"

namespace rux {

void Route::Send(Packet packet, const sockaddr_in& address) {
  const bool isFirstStep = packet.type == Packet::kConnect && packet.index == 1;
  packet.stream = isFirstStep ? 0 : stream;
  packet.relayKey = relayKey;
  WritePacket(packet, rules.version, datagram_);
  outlet_.SendDatagram(datagram_, relayKey ? relay : address);
  lastSend = now;
}

}  // namespace rux
