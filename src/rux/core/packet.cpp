#include "rux/core/packet.h"

#include "base/bytes.h"

namespace rux {
namespace {

// The positions of the flags in a packet header.
struct Flags {
  int type;     // the first bit of the packet type
  int channel;  // the first bit of the channel number
  uint16_t asksForAck;
  uint16_t isShort;
  uint16_t isIdle;
  uint16_t isNotify;
  uint16_t isForeign;
  uint16_t hasKey;
  uint16_t toRelay;
  uint16_t isForwarded;
  uint16_t keepsKey;  // always set in packets with a relay key
};

constexpr uint16_t kTypeMask = 0x3F;
constexpr uint16_t kChannelMask = 3;
constexpr size_t kKeySize = 4;
constexpr size_t kHelloSize = 38;

const Flags& FlagsOf(Version version) {
  static constexpr Flags kOne{.type = 0,
                              .channel = 6,
                              .asksForAck = 0x0100,
                              .isShort = 0x0200,
                              .isIdle = 0,
                              .isNotify = 0x0800,
                              .isForeign = 0x0400,
                              .hasKey = 0x1000,
                              .toRelay = 0x2000,
                              .isForwarded = 0x4000,
                              .keepsKey = 0x8000};
  static constexpr Flags kTwo{.type = 8,
                              .channel = 3,
                              .asksForAck = 0x0002,
                              .isShort = 0x4000,
                              .isIdle = 0x8000,
                              .isNotify = 0,
                              .isForeign = 0x0020,
                              .hasKey = 0x0001,
                              .toRelay = 0x0080,
                              .isForwarded = 0x0040,
                              .keepsKey = 0x0004};
  return version == Version::kOne ? kOne : kTwo;
}

// Returns 0 if the header contains its correct checksum.
uint16_t Checksum(const uint8_t* head) {
  uint32_t sum = 0;
  for (size_t at = 0; at < kHeadSize; at += 2) sum += base::ReadBig16(head + at);
  sum = (sum & 0xFFFF) + (sum >> 16);
  return static_cast<uint16_t>(~((sum & 0xFFFF) + (sum >> 16)));
}

}  // namespace

std::string WritePacket(const Packet& packet, Version version) {
  std::string datagram;
  WritePacket(packet, version, datagram);
  return datagram;
}

void WritePacket(const Packet& packet, Version version, std::string& datagram) {
  const Flags& known = FlagsOf(version);
  uint32_t flags = packet.type << known.type | packet.channel << known.channel;
  if (packet.asksForAck) flags |= known.asksForAck;
  if (packet.isShort) flags |= known.isShort;
  if (packet.isIdle) flags |= known.isIdle;
  if (packet.type == Packet::kNotify) flags |= known.isNotify;
  if (packet.type == Packet::kForeign) flags |= known.isForeign;
  if (packet.relayKey) flags |= known.hasKey | known.toRelay | known.keepsKey;

  datagram.clear();
  datagram.reserve(kHeadSize + packet.payload.size() + kKeySize);
  base::AppendBig16(datagram, packet.stream);
  base::AppendBig16(datagram, packet.sequence);
  base::AppendBig16(datagram, packet.index);
  base::AppendLittle16(datagram, static_cast<uint16_t>(flags));
  datagram.append(2, '\0');
  const uint16_t checksum = Checksum(base::AsBytes(datagram).data());
  datagram.resize(kHeadSize - 2);
  base::AppendBig16(datagram, checksum);
  datagram += packet.payload;
  if (packet.relayKey) base::AppendBig32(datagram, *packet.relayKey);
}

void MarkForwarded(std::string& datagram, Version version) {
  const Flags& known = FlagsOf(version);
  auto* bytes = reinterpret_cast<uint8_t*>(datagram.data());
  const uint16_t flags = (base::ReadLittle16(bytes + 6) & ~known.toRelay) | known.isForwarded;
  bytes[6] = static_cast<uint8_t>(flags);
  bytes[7] = static_cast<uint8_t>(flags >> 8);
  bytes[8] = bytes[9] = 0;
  const uint16_t checksum = Checksum(bytes);
  bytes[8] = static_cast<uint8_t>(checksum >> 8);
  bytes[9] = static_cast<uint8_t>(checksum);
}

bool HasValidHead(std::string_view datagram) {
  return datagram.size() >= kHeadSize && Checksum(base::AsBytes(datagram).data()) == 0;
}

std::optional<Packet> ReadPacket(std::string_view datagram, Version version) {
  if (!HasValidHead(datagram)) return std::nullopt;
  const uint8_t* bytes = base::AsBytes(datagram).data();
  const Flags& known = FlagsOf(version);
  const uint16_t flags = base::ReadLittle16(bytes + 6);
  if (flags & known.isForeign) {
    return Packet{.type = Packet::kForeign, .payload = datagram.substr(kHeadSize)};
  }
  const int type = flags >> known.type & kTypeMask;
  const int channel = flags >> known.channel & kChannelMask;
  if (type < Packet::kTick || type > Packet::kRegister || channel > 1) return std::nullopt;
  Packet packet{.type = static_cast<Packet::Type>(type),
                .stream = base::ReadBig16(bytes),
                .sequence = base::ReadBig16(bytes + 2),
                .index = base::ReadBig16(bytes + 4),
                .channel = static_cast<uint8_t>(channel),
                .asksForAck = (flags & known.asksForAck) != 0,
                .isShort = (flags & known.isShort) != 0,
                .isIdle = (flags & known.isIdle) != 0,
                .isForRelay = (flags & known.toRelay) != 0,
                .isForwarded = (flags & known.isForwarded) != 0,
                .payload = datagram.substr(kHeadSize)};
  if (flags & known.hasKey) {
    if (packet.payload.size() < kKeySize) return std::nullopt;
    packet.relayKey = base::ReadBig32(bytes + datagram.size() - kKeySize);
    packet.payload.remove_suffix(kKeySize);
  }
  return packet;
}

std::string WriteHello(const Hello& hello, uint16_t step, bool isAnswer) {
  std::string payload;
  payload += static_cast<char>(isAnswer ? sizeof(sockaddr_in) : 0);
  payload += static_cast<char>(AF_INET);
  base::AppendBig16(payload, ntohs(hello.address.sin_port));
  base::AppendBig32(payload, ntohl(hello.address.sin_addr.s_addr));
  payload.append(8, '\0');
  isAnswer ? base::AppendLittle16(payload, hello.stream) : base::AppendBig16(payload, hello.stream);
  payload.append(2, '\0');
  base::AppendBig32(payload, hello.diallingClock);
  base::AppendBig32(payload, hello.dialledClock);
  payload += static_cast<char>(hello.state << 2 | (step % 2 == 0));
  base::AppendBig32(payload, hello.key);
  payload += static_cast<char>(hello.isMultiCard);
  base::AppendBig16(payload, hello.linkType);
  base::AppendBig16(payload, hello.linkIndex);
  return payload;
}

std::optional<Hello> ReadHello(const Packet& packet) {
  if (packet.payload.size() < kHelloSize) return std::nullopt;
  const uint8_t* payload = base::AsBytes(packet.payload).data();
  const bool isAnswer = packet.index != 1;
  return Hello{
      .stream = isAnswer ? base::ReadLittle16(payload + 16) : base::ReadBig16(payload + 16),
      .diallingClock = base::ReadBig32(payload + 20),
      .dialledClock = base::ReadBig32(payload + 24),
      .state = static_cast<uint8_t>(payload[28] >> 2),
      .key = base::ReadBig32(payload + 29),
      .isMultiCard = payload[33] != 0,
      .linkType = base::ReadBig16(payload + 34),
      .linkIndex = base::ReadBig16(payload + 36)};
}

}  // namespace rux
