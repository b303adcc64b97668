#include "rux/core/packet.h"

#include "base/bytes.h"

namespace rux {
namespace {

// The bits of the flags field in a packet header. They differ between the two versions.
struct FlagLayout {
  int typeShift;     // position of the packet type's lowest bit in the flags field
  int channelShift;  // position of the channel number's lowest bit in the flags field
  uint16_t requestsAck;
  uint16_t isShortAck;
  uint16_t isIdleAck;
  uint16_t isAckRequest;
  uint16_t isP2pMessage;
  uint16_t hasRelayKey;
  uint16_t isForRelay;
  uint16_t isForwarded;
  uint16_t accompaniesRelayKey;  // a second flag that is set together with hasRelayKey
};

constexpr uint16_t kTypeMask = 0x3F;
constexpr uint16_t kChannelMask = 3;
constexpr size_t kRelayKeySize = 4;
constexpr size_t kHandshakeMessageSize = 38;

const FlagLayout& FlagLayoutOf(Version version) {
  static constexpr FlagLayout kOne{.typeShift = 0,
                                   .channelShift = 6,
                                   .requestsAck = 0x0100,
                                   .isShortAck = 0x0200,
                                   .isIdleAck = 0,
                                   .isAckRequest = 0x0800,
                                   .isP2pMessage = 0x0400,
                                   .hasRelayKey = 0x1000,
                                   .isForRelay = 0x2000,
                                   .isForwarded = 0x4000,
                                   .accompaniesRelayKey = 0x8000};
  static constexpr FlagLayout kTwo{.typeShift = 8,
                                   .channelShift = 3,
                                   .requestsAck = 0x0002,
                                   .isShortAck = 0x4000,
                                   .isIdleAck = 0x8000,
                                   .isAckRequest = 0,
                                   .isP2pMessage = 0x0020,
                                   .hasRelayKey = 0x0001,
                                   .isForRelay = 0x0080,
                                   .isForwarded = 0x0040,
                                   .accompaniesRelayKey = 0x0004};
  return version == Version::kOne ? kOne : kTwo;
}

// Returns the checksum for a header whose checksum field is 0. Returns 0 if the header already
// contains its correct checksum.
uint16_t HeaderChecksum(const uint8_t* header) {
  uint32_t sum = 0;
  for (size_t at = 0; at < kHeaderSize; at += 2) sum += base::ReadBigEndian16(header + at);
  sum = (sum & 0xFFFF) + (sum >> 16);
  return static_cast<uint16_t>(~((sum & 0xFFFF) + (sum >> 16)));
}

}  // namespace

std::string EncodePacket(const Packet& packet, Version version) {
  std::string datagram;
  EncodePacket(packet, version, datagram);
  return datagram;
}

void EncodePacket(const Packet& packet, Version version, std::string& datagram) {
  const FlagLayout& layout = FlagLayoutOf(version);
  uint32_t flags = packet.type << layout.typeShift | packet.channel << layout.channelShift;
  if (packet.requestsAck) flags |= layout.requestsAck;
  if (packet.isShortAck) flags |= layout.isShortAck;
  if (packet.isIdleAck) flags |= layout.isIdleAck;
  if (packet.type == Packet::kAckRequest) flags |= layout.isAckRequest;
  if (packet.type == Packet::kP2pMessage) flags |= layout.isP2pMessage;
  if (packet.relayKey) flags |= layout.hasRelayKey | layout.isForRelay | layout.accompaniesRelayKey;

  datagram.clear();
  datagram.reserve(kHeaderSize + packet.payload.size() + kRelayKeySize);
  base::AppendBigEndian16(datagram, packet.streamId);
  base::AppendBigEndian16(datagram, packet.transmissionNumber);
  base::AppendBigEndian16(datagram, packet.index);
  base::AppendLittleEndian16(datagram, static_cast<uint16_t>(flags));
  datagram.append(2, '\0');
  const uint16_t checksum = HeaderChecksum(base::AsBytes(datagram).data());
  datagram.resize(kHeaderSize - 2);
  base::AppendBigEndian16(datagram, checksum);
  datagram += packet.payload;
  if (packet.relayKey) base::AppendBigEndian32(datagram, *packet.relayKey);
}

void MarkAsForwarded(std::string& datagram, Version version) {
  const FlagLayout& layout = FlagLayoutOf(version);
  auto* bytes = reinterpret_cast<uint8_t*>(datagram.data());
  const uint16_t flags =
      (base::ReadLittleEndian16(bytes + 6) & ~layout.isForRelay) | layout.isForwarded;
  bytes[6] = static_cast<uint8_t>(flags);
  bytes[7] = static_cast<uint8_t>(flags >> 8);
  bytes[8] = bytes[9] = 0;
  const uint16_t checksum = HeaderChecksum(bytes);
  bytes[8] = static_cast<uint8_t>(checksum >> 8);
  bytes[9] = static_cast<uint8_t>(checksum);
}

bool HasValidHeader(std::string_view datagram) {
  return datagram.size() >= kHeaderSize && HeaderChecksum(base::AsBytes(datagram).data()) == 0;
}

std::optional<Packet> DecodePacket(std::string_view datagram, Version version) {
  if (!HasValidHeader(datagram)) return std::nullopt;
  const uint8_t* bytes = base::AsBytes(datagram).data();
  const FlagLayout& layout = FlagLayoutOf(version);
  const uint16_t flags = base::ReadLittleEndian16(bytes + 6);
  if (flags & layout.isP2pMessage) {
    return Packet{.type = Packet::kP2pMessage, .payload = datagram.substr(kHeaderSize)};
  }
  const int type = flags >> layout.typeShift & kTypeMask;
  const int channel = flags >> layout.channelShift & kChannelMask;
  if (type < Packet::kKeepAlive || type > Packet::kRegisterAtRelay || channel > 1)
    return std::nullopt;
  Packet packet{.type = static_cast<Packet::Type>(type),
                .streamId = base::ReadBigEndian16(bytes),
                .transmissionNumber = base::ReadBigEndian16(bytes + 2),
                .index = base::ReadBigEndian16(bytes + 4),
                .channel = static_cast<uint8_t>(channel),
                .requestsAck = (flags & layout.requestsAck) != 0,
                .isShortAck = (flags & layout.isShortAck) != 0,
                .isIdleAck = (flags & layout.isIdleAck) != 0,
                .isForRelay = (flags & layout.isForRelay) != 0,
                .isForwarded = (flags & layout.isForwarded) != 0,
                .payload = datagram.substr(kHeaderSize)};
  if (flags & layout.hasRelayKey) {
    if (packet.payload.size() < kRelayKeySize) return std::nullopt;
    packet.relayKey = base::ReadBigEndian32(bytes + datagram.size() - kRelayKeySize);
    packet.payload.remove_suffix(kRelayKeySize);
  }
  return packet;
}

std::string EncodeHandshakeMessage(const HandshakeMessage& message, uint16_t step, bool isAnswer) {
  std::string payload;
  payload += static_cast<char>(isAnswer ? sizeof(sockaddr_in) : 0);
  payload += static_cast<char>(AF_INET);
  base::AppendBigEndian16(payload, ntohs(message.address.sin_port));
  base::AppendBigEndian32(payload, ntohl(message.address.sin_addr.s_addr));
  payload.append(8, '\0');
  isAnswer ? base::AppendLittleEndian16(payload, message.streamId)
           : base::AppendBigEndian16(payload, message.streamId);
  payload.append(2, '\0');
  base::AppendBigEndian32(payload, message.initiatorClock);
  base::AppendBigEndian32(payload, message.responderClock);
  payload += static_cast<char>(message.state << 2 | (step % 2 == 0));
  base::AppendBigEndian32(payload, message.attemptId);
  payload += static_cast<char>(message.isMultiCard);
  base::AppendBigEndian16(payload, message.linkType);
  base::AppendBigEndian16(payload, message.linkIndex);
  return payload;
}

std::optional<HandshakeMessage> DecodeHandshakeMessage(const Packet& packet) {
  if (packet.payload.size() < kHandshakeMessageSize) return std::nullopt;
  const uint8_t* payload = base::AsBytes(packet.payload).data();
  const bool isAnswer = packet.index != 1;
  return HandshakeMessage{.streamId = isAnswer ? base::ReadLittleEndian16(payload + 16)
                                               : base::ReadBigEndian16(payload + 16),
                          .initiatorClock = base::ReadBigEndian32(payload + 20),
                          .responderClock = base::ReadBigEndian32(payload + 24),
                          .state = static_cast<uint8_t>(payload[28] >> 2),
                          .attemptId = base::ReadBigEndian32(payload + 29),
                          .isMultiCard = payload[33] != 0,
                          .linkType = base::ReadBigEndian16(payload + 34),
                          .linkIndex = base::ReadBigEndian16(payload + 36)};
}

}  // namespace rux
