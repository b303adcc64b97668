// The way from one end of a stream to the other: straight, or through a relay.
#pragma once

#include "rux/core/rules.h"

namespace rux {

// Takes the datagrams of streams.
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
  // A relay gets everything, whatever the address.
  void Send(Packet packet, const sockaddr_in& address);

  const Rules& rules;
  sockaddr_in to{};     // the other end
  sockaddr_in relay{};  // with a key only
  std::optional<uint32_t> relayKey;
  uint16_t stream = 0;  // the other end's number of it
  Time now, lastSend;

 private:
  Outlet& outlet_;
  std::string datagram_;
};

}  // namespace rux
