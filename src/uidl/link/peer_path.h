// The path to a session's peer: the current route and its addresses. Also makes the session's
// messages, whose format depends on the route and on the peer's version.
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
    bool isDeviceServer = false;   // the device is registered with this relay
    bool acceptsReliable = false;  // the relay forwards reliable messages
  };

  explicit PeerPath(SessionIdentity& identity) : identity_(identity) {}

  RouteKind route() const { return route_; }
  // Returns the host that messages are sent to, which is the peer or a relay.
  const Peer& destination() const { return destination_; }
  const Relay& relay() const { return relay_; }
  // Returns the peer's public address, which the relay has reported.
  const sockaddr_in& peerPublicAddress() const { return peerPublicAddress_; }
  // Returns the address under which the peer's wrong passwords are counted.
  sockaddr_in PasswordSenderAddress() const;
  const PeerAbilities& abilities() const { return abilities_; }
  uint8_t peerRouterType() const { return peerRouter_; }
  // Returns how long to wait for an answer before sending a message again, or 0 if the round-trip
  // time isn't known.
  milliseconds RetransmissionTimeout() const;

  void SetPeerInfo(uint32_t libraryVersion, uint8_t protocolVersion, uint8_t routerType);
  // Starts to measure the round-trip time. Call this function before sending a message whose answer
  // opens a route of this type.
  void StartRoundTripMeasurement(RouteKind route, Time now);
  // Handles the message that opens the session. Finishes the measurement of the round-trip time,
  // and reads the peer's abilities.
  void OnSessionOpened(RouteKind route, const Message& message, Time now);
  void SetRoute(RouteKind route, const Peer& destination);
  // Removes the route. The next message from the peer sets a new route.
  void ClearRoute() { route_ = RouteKind::kNone; }
  // Stores the sender of this message as the peer's address, since the peer's router may have
  // changed the address. On the local network, only the port can change.
  void UpdatePeerAddress(const Message& message, const Peer& from);
  // Handles MSG_RLY_SESSION_START, in which a relay reports that it now forwards this session's
  // messages. Stores what the message contains about the relay and the peer.
  void StoreRelayInfo(const Message& message, const Peer& from, bool isDeviceServer);

  // Returns whether a message with this session's id really comes from the peer or the relay.
  bool IsFromPeer(const Message& message, const Peer& from) const;
  static bool IsRelayed(const Message& message) { return message.command() >= MSG_RLY_DATA_IN1; }

  // Sets whether only the first 64 bytes of data messages are scrambled. Returns false if the peer
  // can't read such messages.
  bool SetPartialScrambling(bool isOn);
  // Returns 0 if reliable messages can be sent on this path, otherwise the error that explains why
  // not.
  int GetReliableMessageError() const;

  Message MakeKeepAliveMessage() const { return MakeMessage(kAlive, 0); }
  Message MakeCloseMessage() const { return MakeMessage(kClose, 0); }
  Message MakeDataMessage(uint8_t channel, uint16_t sequenceNumber,
                          std::span<const uint8_t> data) const;
  static std::optional<std::span<const uint8_t>> ReadData(const Message& message);
  Message EncodeReliableMessage(const ReliableMessage& reliable) const;
  static std::optional<ReliableMessage> ReadReliableMessage(const Message& message);

 private:
  // The kinds of session messages. Adding one of these numbers to the command for data gives the
  // command for that kind: MSG_DATA_FROM_CLIENT + kClose is MSG_CLOSE_FROM_CLIENT.
  enum MessageKind : uint16_t { kData = 0x00, kClose = 0x10, kAlive = 0x20 };

  // Makes a message with complete headers, followed by "dataSize" zero bytes for the data.
  Message MakeMessage(MessageKind kind, size_t dataSize) const;

  SessionIdentity& identity_;
  RouteKind route_ = RouteKind::kNone;
  Peer destination_{};
  Relay relay_;
  sockaddr_in peerPublicAddress_{};
  PeerAbilities abilities_;
  uint8_t peerRouter_ = kUnknownRouter;
  bool scramblesPartly_ = false;
  // The time of the latest message that can open the session when the peer answers it, or 0. The
  // round-trip time is measured from then until the session opens. The local network has its own
  // start time, because the other routes are tried at the same time.
  Time lanRoundTripStart_;
  Time otherRoundTripStart_;
  milliseconds roundTrip_{0};  // 0 if the round-trip time wasn't measured
};

}  // namespace uidl
