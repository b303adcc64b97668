#include "p2p_link/link/message.h"

#include <algorithm>

#include "base/bytes.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::AppendLittle32;
using base::ReadLittle32;

constexpr uint32_t kMagic = 0xDECDBCAB;
constexpr uint32_t kBareMagic = 0xFFFFFFFF;
constexpr uint32_t kVersion = 0x01000000;

}  // namespace

void WriteHead(const Packet& packet, size_t payloadSize, uint8_t* to) {
  std::string head;
  head.reserve(Packet::kHeadSize);
  AppendLittle32(head, packet.isBare ? kBareMagic : kMagic);
  AppendLittle32(head, static_cast<uint32_t>(packet.command));
  AppendLittle32(head, kVersion);
  AppendLittle32(head, packet.value);
  AppendLittle32(head, packet.session);
  AppendLittle32(head, 0);
  AppendLittle32(head, static_cast<uint32_t>(packet.code));
  AppendLittle32(head, static_cast<uint32_t>(payloadSize));
  std::ranges::copy(head, to);
}

std::string MakePacket(const Packet& packet) {
  std::string message(Packet::kHeadSize, '\0');
  WriteHead(packet, packet.payload.size(), reinterpret_cast<uint8_t*>(message.data()));
  message.append(packet.payload.begin(), packet.payload.end());
  return message;
}

Packet ReadPacket(std::span<const uint8_t> message, bool isBare) {
  if (message.size() < Packet::kHeadSize) return {.command = Command::kUnreadable};
  const uint8_t* head = message.data();
  const uint32_t magic = ReadLittle32(head);
  // Connections carry either.
  if (magic != kBareMagic && (isBare || magic != kMagic)) {
    return {.command = Command::kUnreadable, .session = ReadLittle32(head + 16)};
  }
  return {.command = static_cast<Command>(ReadLittle32(head + 4)),
          .value = ReadLittle32(head + 12),
          .session = ReadLittle32(head + 16),
          .code = static_cast<int32_t>(ReadLittle32(head + 24)),
          .isBare = isBare,
          .payload = message.subspan(Packet::kHeadSize)};
}

void LogUnreadable(std::span<const uint8_t> message) {
  const bool hasHead = message.size() >= Packet::kHeadSize;
  linkLog(base::kLogError, "sid:%d invalid_data len:%zu cal_len:%u",
          hasHead ? ReadLittle32(&message[16]) : 0, message.size(),
          hasHead ? ReadLittle32(&message[28]) + 32 : 0);
}

std::string TextField(std::string_view text, size_t size) {
  std::string field(text.substr(0, size - 1));
  field.resize(size);
  return field;
}

std::string AddressField(const sockaddr_in& address) {
  std::string field;
  AppendLittle32(field, ntohl(address.sin_addr.s_addr));
  field.append(16, '\0');
  AppendLittle32(field, ntohs(address.sin_port));
  return field;
}

sockaddr_in ReadAddress(const uint8_t* field) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(ReadLittle32(field));
  address.sin_port = htons(static_cast<uint16_t>(ReadLittle32(field + 20)));
  return address;
}

}  // namespace p2p_link
