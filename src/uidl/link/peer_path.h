// The path to a session's peer: the current route, its addresses, and the form of the messages on
// it.
#pragma once

#include <optional>
#include <span>

#include "uidl/endpoint.h"
#include "uidl/link/peer_abilities.h"
#include "uidl/link/reliable_queue.h"
#include "uidl/link/session_identity.h"

namespace uidl {

class PeerPath {
 public:
  using Time = Clock::time_point;
  struct Relay {
    sockaddr_in address{};
    uint8_t protocolVersion = 0;   // version of the relay's protocol; 0 without a relay
    bool isDeviceServer = false;   // the relay is one of the device's servers
    bool acceptsReliable = false;  // the relay forwards reliable messages
  };

  explicit PeerPath(SessionIdentity& identity) : identity_(identity) {}

  RouteKind route() const { return route_; }
  // Returns where messages are sent: to the peer or to a relay.
  const Peer& destination() const { return destination_; }
  const Relay& relay() const { return relay_; }
  // Returns the peer's public address, as a relay has announced it.
  const sockaddr_in& peerPublicAddress() const { return peerPublicAddress_; }
  // Returns the host that is held responsible for the peer's wrong passwords.
  sockaddr_in AddressForPasswordLimit() const;
  const PeerAbilities& abilities() const { return abilities_; }
  uint8_t peerRouter() const { return peerRouter_; }
  // Returns how long to wait for an answer before sending a message again. 0 if the round-trip time
  // isn't known.
  milliseconds RetransmissionTimeout() const;

  void SetPeerInfo(uint32_t version, uint8_t protocol, uint8_t router);
  // Starts to measure the round-trip time. Call this function before sending a message whose answer
  // opens a route of this type.
  void StartRoundTripMeasurement(RouteKind route, Time now);
  // Handles the message that opens the session. Finishes the measurement of the round-trip time,
  // and reads the peer's abilities.
  void OnSessionOpened(RouteKind route, const Message& message, Time now);
  void SetRoute(RouteKind route, const Peer& destination);
  // Removes the route. The next message from the peer sets a new one.
  void ClearRoute() { route_ = RouteKind::kNone; }
  // Updates the peer's address, which its router may have changed, from a received message.
  void UpdatePeerAddress(const Message& message, const Peer& from);
  // Reads the relay's and the peer's data from the message with which a relay starts to forward.
  void OnRelayStart(const Message& message, const Peer& from, bool isDeviceServer);

  // Returns whether a message that refers to this session really comes from the peer or its relay.
  bool IsFromPeer(const Message& message, const Peer& from) const;
  static bool IsRelayed(const Message& message) { return message.command() >= MSG_RLY_DATA_IN1; }

  // Sets whether only the first 64 bytes of data messages are scrambled. Returns false if the peer
  // can't read such messages.
  bool SetPartialScrambling(bool isOn);
  // Returns 0 if reliable messages can be sent on this path, else the error that says why not.
  int ReliableError() const;

  Message MakeAliveMessage() const { return MakeMessage(kAlive, 0); }
  Message MakeCloseMessage() const { return MakeMessage(kClose, 0); }
  Message MakeDataMessage(uint8_t channel, uint16_t sequenceNumber,
                          std::span<const uint8_t> data) const;
  static std::optional<std::span<const uint8_t>> ReadData(const Message& message);
  Message MakeReliableMessage(const ReliableMessage& reliable) const;
  static std::optional<ReliableMessage> ReadReliable(const Message& message);

 private:
  // The kinds of messages on a path. This number is added to the command of the data message.
  enum MessageKind : uint16_t { kData = 0x00, kClose = 0x10, kAlive = 0x20 };

  // Makes a message with its headers filled in, followed by space for data.
  Message MakeMessage(MessageKind kind, size_t dataSize) const;

  SessionIdentity& identity_;
  RouteKind route_ = RouteKind::kNone;
  Peer destination_{};
  Relay relay_;
  sockaddr_in peerPublicAddress_{};
  PeerAbilities abilities_;
  uint8_t peerRouter_ = kUnknownRouter;
  bool scramblesPartly_ = false;
  Time lanRoundTripStart_;     // start of the round-trip measurement on the local network
  Time otherRoundTripStart_;   // start of the round-trip measurement on all other routes
  milliseconds roundTrip_{0};  // the measured round-trip time, or 0
};

}  // namespace uidl
