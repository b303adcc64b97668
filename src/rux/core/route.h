// The route by which one side of a stream sends packets to its peer: directly or through a relay.
#pragma once

#include "rux/core/version_rules.h"

namespace rux {

// Sends the datagrams of a stream to the network.
class DatagramSender {
 public:
  virtual void SendDatagram(std::string_view datagram, const sockaddr_in& to) = 0;

 protected:
  ~DatagramSender() = default;
};

class Route {
 public:
  Route(const VersionRules& rules, DatagramSender& sender) : rules(rules), sender_(sender) {}

  void Send(Packet packet) { Send(packet, peerAddress); }
  // Sends a packet to "address" or, if the stream uses a relay, to the relay.
  void Send(Packet packet, const sockaddr_in& address);

  const VersionRules& rules;
  sockaddr_in peerAddress{};
  sockaddr_in relayAddress{};  // valid only if relayKey is set
  std::optional<uint32_t> relayKey;
  uint16_t peerStreamId = 0;  // the number that the peer has given this stream
  Time now, lastSendTime;

 private:
  DatagramSender& sender_;
  std::string datagram_;
};

}  // namespace rux
