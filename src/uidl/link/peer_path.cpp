#include "uidl/link/peer_path.h"

#include "uidl.h"

namespace uidl {

// On a relayed route, the relay reports the peer's address. This is trusted only if the relay is
// one of the device's servers. Any other relay could blame an innocent host for wrong passwords.
sockaddr_in PeerPath::PasswordSenderAddress() const {
  return route_ >= RouteKind::kRelay && relay_.isDeviceServer ? peerPublicAddress_
                                                              : destination_.address;
}

milliseconds PeerPath::RetransmissionTimeout() const {
  if (roundTrip_ == milliseconds(0)) return roundTrip_;
  if (roundTrip_ > std::chrono::seconds(1)) return milliseconds(500);
  return milliseconds(10) + (roundTrip_ < milliseconds(3) ? milliseconds(0) : roundTrip_);
}

void PeerPath::SetPeerInfo(uint32_t libraryVersion, uint8_t protocolVersion, uint8_t routerType) {
  abilities_.libraryVersion = libraryVersion;
  if (protocolVersion != 0) abilities_.protocolVersion = protocolVersion;
  peerRouter_ = routerType;
}

void PeerPath::StartRoundTripMeasurement(RouteKind route, Time now) {
  (route == RouteKind::kLan ? lanRoundTripStart_ : otherRoundTripStart_) = now;
}

void PeerPath::OnSessionOpened(RouteKind route, const Message& message, Time now) {
  const Time roundTripStart = route == RouteKind::kLan ? lanRoundTripStart_ : otherRoundTripStart_;
  if (roundTripStart != Time()) roundTrip_ = std::chrono::ceil<milliseconds>(now - roundTripStart);
  if (abilities_.protocolVersion == 0) abilities_.protocolVersion = message.Byte(2);
  abilities_.acceptsPartialScrambling = message.flags() & Message::kAcceptsPartialScrambling;
}

void PeerPath::SetRoute(RouteKind route, const Peer& destination) {
  route_ = route;
  destination_ = destination;
}

void PeerPath::UpdatePeerAddress(const Message& message, const Peer& from) {
  // Ignore the sender of MSG_KNOCK_RR, because the peer can send this message from any of its
  // ports.
  if (IsRelayed(message) || message.command() == MSG_KNOCK_RR) return;
  // On the local network, follow the peer only to another port of the same IP address. A message
  // from another IP address may have come over the peer's public address, and the local route is
  // better. Other hosts can share the peer's IP address, so the message must contain the session's
  // complete id, which they can't guess.
  const bool isNewLocalPort = route_ == RouteKind::kLan && message.SessionId() == identity_.id &&
                              from.address.sin_addr.s_addr == destination_.address.sin_addr.s_addr;
  // Don't change destination_.transport, so that this side keeps sending from the same port. If
  // each side changed its port whenever the other side does, the changes could go on forever.
  if (route_ == RouteKind::kP2p || isNewLocalPort) destination_.address = from.address;
}

// Fields of MSG_RLY_SESSION_START, by byte offset:
//   36  u16 id that the relay uses for the session
//   40  public address of the client
//   56  public address of the device
//   72  random id of the session
//   80  u32 library version of the client; at 84, that of the device
//   88  u8 protocol version of the client; at 92, that of the device
//   96  u8 router type of the client; at 100, that of the device
void PeerPath::StoreRelayInfo(const Message& message, const Peer& from, bool isDeviceServer) {
  constexpr uint8_t kReliableProtocol = 10;
  const bool isClient = identity_.role == Role::kClient;
  const size_t peerOffset = isClient ? 4 : 0;
  if (message.SessionId()) {
    abilities_.libraryVersion = message.Number32(80 + peerOffset);
    abilities_.protocolVersion = message.Byte(88 + peerOffset);
    peerRouter_ = message.Byte(96 + peerOffset);
  }
  peerPublicAddress_ = message.Address(isClient ? 56 : 40);
  const uint8_t protocol = message.Byte(2);
  relay_ = {from.address, protocol, isDeviceServer,
            message.SessionId() || protocol >= kReliableProtocol};
  identity_.relaySessionId = message.Number16(36);
}

// The session's complete random id can't be guessed, so a message that contains it is trusted. For
// other messages, the sender's address is checked:
//  - A relayed message must come from the session's relay.
//  - A direct message with the id 0 must come from the peer's address and port.
//  - A direct message with only the id's lowest 16 bits must come from the peer's IP address. This
//    isn't checked for old peers, which always send only these bits.
bool PeerPath::IsFromPeer(const Message& message, const Peer& from) const {
  const auto id = message.SessionId();
  if (IsRelayed(message)) return id || IsSameAddress(from.address, relay_.address);
  if (id == RandomId{}) return IsSameAddress(from.address, destination_.address);
  const bool isGuessable = id && *id != identity_.id && !identity_.usesShortId;
  return !isGuessable || from.address.sin_addr.s_addr == destination_.address.sin_addr.s_addr;
}

bool PeerPath::SetPartialScrambling(bool isOn) {
  if (abilities_.acceptsPartialScrambling) scramblesPartly_ = isOn;
  return abilities_.acceptsPartialScrambling;
}

int PeerPath::GetReliableMessageError() const {
  if (route_ == RouteKind::kRelay || route_ == RouteKind::kTcpRelay) {
    return relay_.acceptsReliable ? 0 : UIDL_ER_RELAY_NOT_RELIABLE;
  }
  return abilities_.PeerAcceptsReliableMessages(route_, identity_.role) ? 0 : UIDL_ER_NOT_RELIABLE;
}

// Fields of the message, by byte offset:
//   12  u16 id that the relay uses for the session; without a relay, the lowest 16 bits of the
//       random id
//   16  random id of the session; left out for older peers
// Data messages have these fields from offset 16 on:
//   16  u32: always 12, the size of this number and the random id; left out for older peers
//   20  random id of the session; left out for older peers
//   28  data; for older peers at 16
Message PeerPath::MakeMessage(MessageKind kind, size_t dataSize) const {
  constexpr uint32_t kSubHeaderSize = 12;  // 4 bytes for the size itself, and 8 for the random id
  constexpr struct {
    uint16_t command;
    Direction direction;
  } kForms[2][2] = {
      {{MSG_DATA_FROM_CLIENT, kToDevice}, {MSG_DATA_FROM_DEVICE, kToClient}},
      {{MSG_RLY_DATA_FROM_CLIENT, kToServer}, {MSG_RLY_DATA_FROM_DEVICE, kFromDeviceToServer}}};
  const bool isRelayed = route_ >= RouteKind::kRelay;
  const bool isShort = identity_.usesShortId;
  const auto& form = kForms[isRelayed][identity_.role == Role::kDevice];
  const size_t idSize = isShort ? 0 : kind == kData ? kSubHeaderSize : sizeof identity_.id;
  Message message(static_cast<Command>(form.command + kind), form.direction,
                  kHeaderSize + idSize + dataSize);
  message.SetNumber16(12, isRelayed ? identity_.relaySessionId.load() : identity_.id.first);
  if (!isShort) {
    message.SetByte(3, Message::kHasRandomId | message.flags());
    message.SetId(kHeaderSize + idSize - sizeof identity_.id, identity_.id);
  }
  if (idSize == kSubHeaderSize) message.SetNumber32(kHeaderSize, kSubHeaderSize);
  if (kind == kData && scramblesPartly_) {
    message.SetByte(3, Message::kIsPartlyScrambled | message.flags());
  }
  return message;
}

Message PeerPath::MakeDataMessage(uint8_t channel, uint16_t sequenceNumber,
                                  std::span<const uint8_t> data) const {
  Message message = MakeMessage(kData, data.size());
  message.SetNumber16(6, sequenceNumber);
  message.SetByte(14, channel);
  message.SetText(message.size() - data.size(),
                  {reinterpret_cast<const char*>(data.data()), data.size()});
  return message;
}

std::optional<std::span<const uint8_t>> PeerPath::ReadData(const Message& message) {
  const size_t subHeaderSize = message.flags() & Message::kHasRandomId ? message.Number32(16) : 0;
  if (subHeaderSize > message.size() - kHeaderSize) return std::nullopt;
  return message.DataFrom(kHeaderSize + subHeaderSize);
}

// Fields of a reliable message, by byte offset:
//   16  u32 number of the message
//   20  u32 first half of the random id
//   25  u8: 1 if this is an acknowledgement
//   28  u32 second half of the random id; left out for older peers
//   32  data; for older peers at 28
Message PeerPath::EncodeReliableMessage(const ReliableMessage& reliable) const {
  const bool isLong = abilities_.PeerReadsFullIdInReliableMessages();
  const size_t subHeaderSize = isLong ? 16 : 12;
  const auto& data = reliable.data;
  const Message sample = MakeMessage(kData, 0);
  Message message(sample.command(), static_cast<Direction>(sample.Byte(10)),
                  kHeaderSize + subHeaderSize + data.size());
  message.SetByte(3, (sample.flags() & ~Message::kHasRandomId) | Message::kIsReliable |
                         (isLong ? Message::kHasRandomId : 0));
  message.SetNumber16(6, reliable.sequenceNumber);
  message.SetNumber16(12, sample.Number16(12));
  message.SetByte(14, reliable.channel);
  message.SetNumber32(16, reliable.messageNumber);
  message.SetNumber32(20, identity_.id.first);
  message.SetByte(25, reliable.isAcknowledgement);
  if (isLong) message.SetNumber32(28, identity_.id.second);
  message.SetText(kHeaderSize + subHeaderSize,
                  {reinterpret_cast<const char*>(data.data()), data.size()});
  return message;
}

std::optional<ReliableMessage> PeerPath::ReadReliableMessage(const Message& message) {
  const uint8_t acknowledges = message.Byte(25);
  if (acknowledges > 1) return std::nullopt;
  return ReliableMessage{message.channel(), message.Number16(6), message.Number32(16),
                         message.DataFrom(message.flags() & Message::kHasRandomId ? 32 : 28),
                         acknowledges == 1};
}

}  // namespace uidl
