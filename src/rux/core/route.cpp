#include "rux/core/route.h"

namespace rux {

void Route::Send(Packet packet, const sockaddr_in& address) {
  const bool isFirstStep = packet.type == Packet::kConnect && packet.index == 1;
  packet.streamId = isFirstStep ? 0 : peerStreamId;
  packet.relayKey = relayKey;
  EncodePacket(packet, rules.version, datagram_);
  sender_.SendDatagram(datagram_, relayKey ? relayAddress : address);
  lastSendTime = now;
}

}  // namespace rux
