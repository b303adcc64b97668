#include "p2p_link/link/message.h"

#include <algorithm>
#include <atomic>
#include <iterator>

#include "base/bytes.h"
#include "base/text_format.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::AppendLittleEndian32;
using base::ReadLittleEndian32;

constexpr uint32_t kMagic = 0xDECDBCAB;
constexpr uint32_t kConnectionlessMagic = 0xFFFFFFFF;
constexpr uint32_t kVersion = 0x01000000;

// The names of the commands for the log. The index is the command's number.
constexpr const char* kCommandNames[] = {
    "DEV_NONCE_REQ",
    "DEV_NONCE_RES",
    "DEV_SESSION_REQ",
    "DEV_SESSION_RES",
    "DEV_LOGIN_REQ",
    "DEV_LOGIN_RES",
    "HOLE_REQ",
    "HOLE_S2D",
    "HOLE_D2S",
    "HOLE_S2D2",
    "HOLE_S2A",
    "HOLE_PUNCH",
    "TURN_REQ",
    "TURN_M2S",
    "TURN_S2D",
    "TURN_D2S",
    "TURN_S2A",
    "PING",
    "PONG",
    "DATA",
    "OPEN_REQ",
    "OPEN_RES",
    "CLOSE_REQ",
    "CLOSE_RES",
    "TURNTOPROXY_REG",
    "TURNTOPROXY_RES",
    "TURN_DEVICE_CONN_REG",
    "TURN_DEVICE_CONN_RES",
    "TURN_DEVICE_DISCONN_REG",
    "TURN_DEVICE_DISCONN_RES",
    "TURN_CLIENT_CONN_REG",
    "TURN_CLIENT_CONN_RES",
    "TURN_CLIENT_DISCONN_REG",
    "TURN_CLIENT_DISCONN_RES",
    "DEVICE_LOGINTURN_REQ",
    "DEVICE_LOGINTURN_RES",
    "CLIENT_LOGINTURN_REQ",
    "CLIENT_LOGINTURN_RES",
    "TURN_CLOSE",
    "ECHO_REQ",
    "ECHO_RES",
    "INVALIDCMD",
    "TURN_REQ2",
    "DATA_PRIOR",
};

const char* CommandName(Command command) {
  const auto number = static_cast<uint32_t>(command);
  return number < std::size(kCommandNames) ? kCommandNames[number] : "INVALIDCMD";
}

}  // namespace

void WritePacketHeader(const Packet& packet, size_t payloadSize, uint8_t* buffer) {
  std::string header;
  header.reserve(Packet::kHeaderSize);
  AppendLittleEndian32(header, packet.isConnectionless ? kConnectionlessMagic : kMagic);
  AppendLittleEndian32(header, static_cast<uint32_t>(packet.command));
  AppendLittleEndian32(header, kVersion);
  AppendLittleEndian32(header, packet.value);
  AppendLittleEndian32(header, packet.session);
  AppendLittleEndian32(header, 0);
  AppendLittleEndian32(header, static_cast<uint32_t>(packet.code));
  AppendLittleEndian32(header, static_cast<uint32_t>(payloadSize));
  std::ranges::copy(header, buffer);
}

std::string EncodePacket(const Packet& packet) {
  std::string message(Packet::kHeaderSize, '\0');
  WritePacketHeader(packet, packet.payload.size(), reinterpret_cast<uint8_t*>(message.data()));
  message.append(packet.payload.begin(), packet.payload.end());
  return message;
}

Packet DecodePacket(std::span<const uint8_t> message, bool isConnectionless) {
  if (message.size() < Packet::kHeaderSize) return {.command = Command::kUnreadable};
  const uint8_t* header = message.data();
  const uint32_t magic = ReadLittleEndian32(header);
  // Packets that arrive over a connection may begin with either magic number.
  if (magic != kConnectionlessMagic && (isConnectionless || magic != kMagic)) {
    return {.command = Command::kUnreadable, .session = ReadLittleEndian32(header + 16)};
  }
  return {.command = static_cast<Command>(ReadLittleEndian32(header + 4)),
          .value = ReadLittleEndian32(header + 12),
          .session = ReadLittleEndian32(header + 16),
          .code = static_cast<int32_t>(ReadLittleEndian32(header + 24)),
          .isConnectionless = isConnectionless,
          .payload = message.subspan(Packet::kHeaderSize)};
}

void LogUnreadableMessage(std::span<const uint8_t> message) {
  static std::atomic<uint32_t> lastLoggedSecond = 0;
  if (!base::IsFirstLogThisSecond(lastLoggedSecond)) return;
  const bool hasHeader = message.size() >= Packet::kHeaderSize;
  linkLog(base::kLogError, "sid:%d invalid_data len:%zu cal_len:%u",
          hasHeader ? ReadLittleEndian32(&message[16]) : 0, message.size(),
          hasHeader ? ReadLittleEndian32(&message[28]) + 32 : 0);
}

void LogPacket(const Packet& packet, uint32_t connectionKey, size_t payloadSize,
               const sockaddr_in* from) {
  if (packet.command == Command::kClose && !from) {
    linkLog(base::kLogResult, "sid:%d key:%u", packet.session, connectionKey);
  }
  if (packet.command == Command::kData || !linkLog.IsLevelEnabled(base::kLogTrace)) return;
  const std::string sender =
      from ? base::Format(" addr[%08x:%u]", ntohl(from->sin_addr.s_addr), ntohs(from->sin_port))
           : "";
  linkLog(base::kLogTrace, "sid:%d cmd:%s key:%u len:%zu%s", packet.session,
          CommandName(packet.command), connectionKey, Packet::kHeaderSize + payloadSize,
          sender.c_str());
}

void LogPacketOfUnknownLink(const Packet& packet, const sockaddr_in& from, bool isTcp) {
  static std::atomic<uint32_t> lastLoggedSecond = 0;
  if (!base::IsFirstLogThisSecond(lastLoggedSecond)) return;
  const uint16_t port = ntohs(from.sin_port);
  linkLog(base::kLogError, "obsoleted data len:%zu cmd:%s from[%08x:%u/%u]",
          Packet::kHeaderSize + packet.payload.size(), CommandName(packet.command),
          ntohl(from.sin_addr.s_addr), isTcp ? 0 : port, isTcp ? port : 0);
}

std::string PadTextWithZeros(std::string_view text, size_t size) {
  std::string field(text.substr(0, size - 1));
  field.resize(size);
  return field;
}

std::string EncodeAddress(const sockaddr_in& address) {
  std::string field;
  AppendLittleEndian32(field, ntohl(address.sin_addr.s_addr));
  field.append(16, '\0');
  AppendLittleEndian32(field, ntohs(address.sin_port));
  return field;
}

sockaddr_in DecodeAddress(const uint8_t* field) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(ReadLittleEndian32(field));
  address.sin_port = htons(static_cast<uint16_t>(ReadLittleEndian32(field + 20)));
  return address;
}

}  // namespace p2p_link
