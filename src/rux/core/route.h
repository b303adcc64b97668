// The route by which one side of a stream sends packets to its peer: directly or through a relay.
#pragma once

#include "rux/core/rules.h"

namespace rux {

// Sends the datagrams of a stream to the network.
class Outlet {
 public:
  virtual void SendDatagram(std::string_view datagram, const sockaddr_in& to) = 0;

 protected:
  ~Outlet() = default;
};

class Route {
 public:
  Route(const Rules& rules, Outlet& outlet) : rules(rules), outlet_(outlet) {}

  void Send(Packet packet) { Send(packet, to); }
  // Sends a packet to this address. If the route uses a relay, the packet is sent to the relay
  // instead.
  void Send(Packet packet, const sockaddr_in& address);

  const Rules& rules;
  sockaddr_in to{};
  sockaddr_in relay{};  // valid only if relayKey is set
  std::optional<uint32_t> relayKey;
  uint16_t stream = 0;  // the peer's number of this stream
  Time now, lastSend;

 private:
  Outlet& outlet_;
  std::string datagram_;
};

}  // namespace rux
