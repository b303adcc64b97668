// The way to the other end of a session: its road, the addresses on it, and how messages look there.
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
    uint8_t protocol = 0;        // 0: there is none
    bool isKnown = false;        // as a server of the device
    bool takesReliable = false;  // messages
  };

  explicit Way(SessionName& name) : name_(name) {}

  Road road() const { return road_; }
  const Peer& peer() const { return peer_; }  // where it begins
  const Relay& relay() const { return relay_; }
  const sockaddr_in& outside() const { return outside_; }  // the other end's, as a relay sees it
  sockaddr_in host() const;  // that answers for what the other end does
  const Abilities& abilities() const { return abilities_; }
  uint8_t router() const { return router_; }  // the other end's
  // How long an answer may take before what was sent is sent again.
  milliseconds RetransmitTime() const;

  void SetPeer(uint32_t version, uint8_t protocol, uint8_t router);
  // Something was sent that opens such a road when it is answered.
  void ExpectAnswer(Road road, Time now);
  // The message that opens the session has come over a road.
  void Begin(Road road, const Message& message, Time now);
  void Take(Road road, const Peer& from);
  // The road is blocked until the other end is heard again.
  void Leave() { road_ = Road::kNone; }
  // The other end may have another address by now.
  void Follow(const Message& message, const Peer& from);
  // A relay has begun to pass on the session's messages.
  void OnRelayStart(const Message& message, const Peer& from, bool isKnown);

  // As far as addresses tell.
  bool IsFromOtherEnd(const Message& message, const Peer& from) const;
  static bool IsRelayed(const Message& message) { return message.command() >= MSG_RLY_DATA_IN1; }

  // False when the other end can't read such messages.
  bool ScrambleOnlyStarts(bool isOn);
  // 0, or why the other end doesn't get messages reliably.
  int ReliableError() const;

  Message MakeAlive() const { return Make(kAlive, 0); }
  Message MakeClose() const { return Make(kClose, 0); }
  Message MakeData(uint8_t channel, uint16_t sequence, std::span<const uint8_t> data) const;
  static std::optional<std::span<const uint8_t>> ReadData(const Message& message);
  Message MakeReliable(const ReliableMessage& reliable) const;
  static std::optional<ReliableMessage> ReadReliable(const Message& message);

 private:
  // What messages of a session are about, as it adds to their commands.
  enum Kind : uint16_t { kData = 0x00, kClose = 0x10, kAlive = 0x20 };

  // With room behind its own head.
  Message Make(Kind kind, size_t size) const;

  SessionName& name_;
  Road road_ = Road::kNone;
  Peer peer_{};
  Relay relay_;
  sockaddr_in outside_{};
  Abilities abilities_;
  uint8_t router_ = kUnknownRouter;
  bool scramblesPartly_ = false;
  Time askedNearby_;
  Time askedElsewhere_;
  milliseconds roundTrip_{0};  // 0: not measured
};

}  // namespace uidl
