// The path to a session's peer: the current route, its addresses, and the form of the messages on
// it.
#pragma once

#include <optional>
#include <span>

#include "uidl/kit.h"
#include "uidl/link/abilities.h"
#include "uidl/link/reliable_queue.h"
#include "uidl/link/session_name.h"

namespace uidl {

class Way {
 public:
  using Time = Clock::time_point;
  struct Relay {
    sockaddr_in address{};
    uint8_t protocol = 0;        // version of the relay's protocol; 0 without a relay
    bool isKnown = false;        // the relay is one of the device's servers
    bool takesReliable = false;  // the relay forwards reliable messages
  };

  explicit Way(SessionName& name) : name_(name) {}

  Road road() const { return road_; }
  // Returns where messages are sent: to the peer or to a relay.
  const Peer& peer() const { return peer_; }
  const Relay& relay() const { return relay_; }
  // Returns the peer's public address, as a relay has announced it.
  const sockaddr_in& outside() const { return outside_; }
  // Returns the host that is held responsible for the peer's wrong passwords.
  sockaddr_in host() const;
  const Abilities& abilities() const { return abilities_; }
  uint8_t router() const { return router_; }
  // Returns how long to wait for an answer before sending a message again. 0 if the round-trip time
  // isn't known.
  milliseconds RetransmitTime() const;

  void SetPeer(uint32_t version, uint8_t protocol, uint8_t router);
  // Starts to measure the round-trip time. Call this function before sending a message whose answer
  // opens a route of this type.
  void ExpectAnswer(Road road, Time now);
  // Handles the message that opens the session. Finishes the measurement of the round-trip time,
  // and reads the peer's abilities.
  void Begin(Road road, const Message& message, Time now);
  void Take(Road road, const Peer& from);
  // Removes the route. The next message from the peer sets a new one.
  void Leave() { road_ = Road::kNone; }
  // Updates the peer's address, which its router may have changed, from a received message.
  void Follow(const Message& message, const Peer& from);
  // Reads the relay's and the peer's data from the message with which a relay starts to forward.
  void OnRelayStart(const Message& message, const Peer& from, bool isKnown);

  // Returns whether a message that refers to this session really comes from the peer or its relay.
  bool IsFromOtherEnd(const Message& message, const Peer& from) const;
  static bool IsRelayed(const Message& message) { return message.command() >= MSG_RLY_DATA_IN1; }

  // Sets whether only the first 64 bytes of data messages are scrambled. Returns false if the peer
  // can't read such messages.
  bool ScrambleOnlyStarts(bool isOn);
  // Returns 0 if reliable messages can be sent on this path, else the error that says why not.
  int ReliableError() const;

  Message MakeAlive() const { return Make(kAlive, 0); }
  Message MakeClose() const { return Make(kClose, 0); }
  Message MakeData(uint8_t channel, uint16_t sequence, std::span<const uint8_t> data) const;
  static std::optional<std::span<const uint8_t>> ReadData(const Message& message);
  Message MakeReliable(const ReliableMessage& reliable) const;
  static std::optional<ReliableMessage> ReadReliable(const Message& message);

 private:
  // The kinds of messages on a path. This number is added to the command of the data message.
  enum Kind : uint16_t { kData = 0x00, kClose = 0x10, kAlive = 0x20 };

  // Makes a message with its headers filled in, followed by space for data.
  Message Make(Kind kind, size_t size) const;

  SessionName& name_;
  Road road_ = Road::kNone;
  Peer peer_{};
  Relay relay_;
  sockaddr_in outside_{};
  Abilities abilities_;
  uint8_t router_ = kUnknownRouter;
  bool scramblesPartly_ = false;
  Time askedNearby_;           // start of the round-trip measurement on the local network
  Time askedElsewhere_;        // start of the round-trip measurement on all other routes
  milliseconds roundTrip_{0};  // the measured round-trip time, or 0
};

}  // namespace uidl
