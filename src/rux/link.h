// The way from one end of a stream to the other: straight, or through a relay.
#pragma once

#include "base/clock.h"
#include "base/udp.h"
#include "rux/packet.h"

namespace rux {

using Time = base::Clock::time_point;

class Link {
 public:
  Link(base::UdpSocket& socket, Version version, const sockaddr_in& to)
      : version(version), to(to), socket_(socket) {}

  void Send(Packet packet) { Send(packet, to); }
  void Send(Packet packet, const sockaddr_in& address);

  const Version version;
  sockaddr_in to;  // the other end, or the relay
  std::optional<uint32_t> relayKey;
  uint16_t stream = 0;  // the other end's number of it
  Time lastSend;

 private:
  base::UdpSocket& socket_;
};

}  // namespace rux
