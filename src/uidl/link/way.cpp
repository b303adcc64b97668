#include "uidl/link/way.h"

#include "uidl.h"

namespace uidl {

// Somebody who plays the relay can name any other.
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

// A router may have changed it. Answers to knocks come from any of the other end's ports, though. Which
// of this side's ports is used stays as it is: the other end follows, and both would for ever change
// places.
void Way::Follow(const Message& message, const Peer& from) {
  if (!IsRelayed(message) && road_ == Road::kP2p && message.command() != MSG_KNOCK_RR) {
    peer_.address = from.address;
  }
}

// 36 u16 the relay's id of the session, 72 random id; of each side, 4 bytes apart, the client's
// first: 80 u32 version, 88 u8 protocol version, 96 u8 router; 40 and 56 their addresses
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

// Older peers don't say which session they mean, or as the relay knows it: then the sender counts.
// Others may name it by 16 bits, which are soon guessed: then its host does.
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

// 12 u16 the relay's id or a short one. Data: 16 u32 12, 20 random id, 28 the data; the other
// messages: 16 random id. Older peers get neither, but the data at 16.
Message Way::Make(Kind kind, size_t size) const {
  constexpr uint32_t kSubHeadSize = 12;  // of data: its own size and the random id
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

// 16 u32 number, 20 u32 first id, 25 u8 1: it has come, 28 u32 second id, then the data. Older
// peers don't get the second id.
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
