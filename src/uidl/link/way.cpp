#include "uidl/link/way.h"

#include "uidl.h"

namespace uidl {

// The relay announces the peer's address. Only the device's own servers are trusted to do that:
// another host could pretend to be a relay, and announce the address of a host that has nothing to
// do with it.
sockaddr_in Way::host() const {
  return road_ >= Road::kRelay && relay_.isKnown ? outside_ : peer_.address;
}

milliseconds Way::RetransmitTime() const {
  if (roundTrip_ == milliseconds(0)) return roundTrip_;
  if (roundTrip_ > std::chrono::seconds(1)) return milliseconds(500);
  return milliseconds(10) + (roundTrip_ < milliseconds(3) ? milliseconds(0) : roundTrip_);
}

void Way::SetPeer(uint32_t version, uint8_t protocol, uint8_t router) {
  abilities_.version = version;
  if (protocol != 0) abilities_.protocol = protocol;
  router_ = router;
}

void Way::ExpectAnswer(Road road, Time now) {
  (road == Road::kLan ? askedNearby_ : askedElsewhere_) = now;
}

void Way::Begin(Road road, const Message& message, Time now) {
  const Time asked = road == Road::kLan ? askedNearby_ : askedElsewhere_;
  if (asked != Time()) roundTrip_ = std::chrono::ceil<milliseconds>(now - asked);
  if (abilities_.protocol == 0) abilities_.protocol = message.Byte(2);
  abilities_.readsPartlyScrambled = message.flags() & Message::kKnowsThat;
}

void Way::Take(Road road, const Peer& from) {
  road_ = road;
  peer_ = from;
}

// A router can change the peer's address during the session. The sender of MSG_KNOCK_RR is ignored,
// because this message can come from any of the peer's ports. This side always keeps sending from
// the same port: the peer follows it, and if both sides changed ports, they would never settle.
void Way::Follow(const Message& message, const Peer& from) {
  if (!IsRelayed(message) && road_ == Road::kP2p && message.command() != MSG_KNOCK_RR) {
    peer_.address = from.address;
  }
}

// Fields of MSG_RLY_SESSION_START, by byte offset:
//   36  u16 id that the relay uses for the session
//   40  public address of the client
//   56  public address of the device
//   72  random id of the session
//   80  u32 library version of the client; at 84, that of the device
//   88  u8 protocol version of the client; at 92, that of the device
//   96  u8 router type of the client; at 100, that of the device
void Way::OnRelayStart(const Message& message, const Peer& from, bool isKnown) {
  constexpr uint8_t kReliableProtocol = 10;
  const bool isClient = name_.role == Role::kClient;
  const size_t other = isClient ? 4 : 0;
  if (message.SessionId()) {
    abilities_.version = message.Number(80 + other);
    abilities_.protocol = message.Byte(88 + other);
    router_ = message.Byte(96 + other);
  }
  outside_ = message.Address(isClient ? 56 : 40);
  const uint8_t protocol = message.Byte(2);
  relay_ = {from.address, protocol, isKnown, message.SessionId() || protocol >= kReliableProtocol};
  name_.relayId = message.Number16(36);
}

// The session's complete random id proves that a message comes from the peer. Without it, the
// sender's address is checked: a relayed message must come from the session's relay, and a direct
// message with the id 0 from the peer's address and port. An id of 16 bits is easy to guess. If the
// peer knows the complete id, such a message must at least come from the peer's host.
bool Way::IsFromOtherEnd(const Message& message, const Peer& from) const {
  const auto id = message.SessionId();
  if (IsRelayed(message)) return id || IsSame(from.address, relay_.address);
  if (id == RandomId{}) return IsSame(from.address, peer_.address);
  const bool isGuessable = id && *id != name_.id && !name_.isShort;
  return !isGuessable || from.address.sin_addr.s_addr == peer_.address.sin_addr.s_addr;
}

bool Way::ScrambleOnlyStarts(bool isOn) {
  if (abilities_.readsPartlyScrambled) scramblesPartly_ = isOn;
  return abilities_.readsPartlyScrambled;
}

int Way::ReliableError() const {
  if (road_ == Road::kRelay || road_ == Road::kTcpRelay) {
    return relay_.takesReliable ? 0 : UIDL_ER_RELAY_NOT_RELIABLE;
  }
  return abilities_.TakesReliable(road_, name_.role) ? 0 : UIDL_ER_NOT_RELIABLE;
}

// Fields of the message, by byte offset:
//   12  u16 id that the relay uses for the session; without a relay, the lowest 16 bits of the
//       random id
//   16  in a data message: u32 size of the sub-header (12), the random id, then the data; in all
//       other messages: the random id
// For older peers, the random id and the sub-header are left out.
Message Way::Make(Kind kind, size_t size) const {
  constexpr uint32_t kSubHeadSize = 12;  // the sub-header has its own size and the random id
  constexpr struct {
    uint16_t command;
    Route route;
  } kForms[2][2] = {
      {{MSG_DATA_FROM_CLIENT, kToDevice}, {MSG_DATA_FROM_DEVICE, kToClient}},
      {{MSG_RLY_DATA_FROM_CLIENT, kToServer}, {MSG_RLY_DATA_FROM_DEVICE, kFromDeviceToServer}}};
  const bool isRelayed = road_ >= Road::kRelay;
  const bool isShort = name_.isShort;
  const auto& form = kForms[isRelayed][name_.role == Role::kDevice];
  const size_t idSize = isShort ? 0 : kind == kData ? kSubHeadSize : sizeof name_.id;
  Message message(static_cast<Command>(form.command + kind), form.route, kHeadSize + idSize + size);
  message.Set16(12, isRelayed ? name_.relayId.load() : name_.id.first);
  if (!isShort) {
    message.SetByte(3, Message::kHasRandomId | message.flags());
    message.Set(kHeadSize + idSize - sizeof name_.id, name_.id);
  }
  if (idSize == kSubHeadSize) message.Set(kHeadSize, kSubHeadSize);
  if (kind == kData && scramblesPartly_) {
    message.SetByte(3, Message::kStartIsScrambled | message.flags());
  }
  return message;
}

Message Way::MakeData(uint8_t channel, uint16_t sequence, std::span<const uint8_t> data) const {
  Message message = Make(kData, data.size());
  message.Set16(6, sequence);
  message.SetByte(14, channel);
  message.Set(message.size() - data.size(),
              {reinterpret_cast<const char*>(data.data()), data.size()});
  return message;
}

std::optional<std::span<const uint8_t>> Way::ReadData(const Message& message) {
  const size_t subHead = message.flags() & Message::kHasRandomId ? message.Number(16) : 0;
  if (subHead > message.size() - kHeadSize) return std::nullopt;
  return message.From(kHeadSize + subHead);
}

// Fields of a reliable message, by byte offset:
//   16  u32 number of the message
//   20  u32 first half of the random id
//   25  u8: 1 if this is an acknowledgement
//   28  u32 second half of the random id; left out for older peers
//   32  data; for older peers at 28
Message Way::MakeReliable(const ReliableMessage& reliable) const {
  const bool isLong = abilities_.TakesReliableWithLongIds();
  const size_t head = isLong ? 16 : 12;
  const auto& data = reliable.data;
  const Message like = Make(kData, 0);
  Message message(like.command(), static_cast<Route>(like.Byte(10)),
                  kHeadSize + head + data.size());
  message.SetByte(3, (like.flags() & ~Message::kHasRandomId) | Message::kIsReliable |
                         (isLong ? Message::kHasRandomId : 0));
  message.Set16(6, reliable.sequence);
  message.Set16(12, like.Number16(12));
  message.SetByte(14, reliable.channel);
  message.Set(16, reliable.number);
  message.Set(20, name_.id.first);
  message.SetByte(25, reliable.acknowledges);
  if (isLong) message.Set(28, name_.id.second);
  message.Set(kHeadSize + head, {reinterpret_cast<const char*>(data.data()), data.size()});
  return message;
}

std::optional<ReliableMessage> Way::ReadReliable(const Message& message) {
  const uint8_t acknowledges = message.Byte(25);
  if (acknowledges > 1) return std::nullopt;
  return ReliableMessage{message.channel(), message.Number16(6), message.Number(16),
                         message.From(message.flags() & Message::kHasRandomId ? 32 : 28),
                         acknowledges == 1};
}

}  // namespace uidl
