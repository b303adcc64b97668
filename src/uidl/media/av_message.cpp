#include "uidl/media/av_message.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/clock.h"

namespace uidl {
namespace {

using base::AppendLittleEndian16;
using base::AppendLittleEndian32;
using base::ReadLittleEndian16;
using base::ReadLittleEndian32;

constexpr size_t kTypeAt = 1;
constexpr size_t kLengthAt = 16;
constexpr size_t kTimeLowAt = 18;
constexpr size_t kTagAt = 20;

bool IsSound(const AvHeader& header) {
  switch (header.type) {
    case AV_PKT_AUDIO:
    case AV_PKT_AUDIO_RESENT:
    case AV_PKT_AUDIO2:
    case AV_PKT_AUDIO2_RESENT:
      return header.group == kMedia;
    default:
      return false;
  }
}

// Both sides send this list of message types when a client logs in. It is a bit mask with one bit
// for each type. The first word is the number of words in the mask.
//
// Only the bit of AV_PKT_RESET is ever read, so a new type needs no bit. The types of reliable
// sound (21 to 25) have none either: the protocol version says whether a peer supports them.
constexpr uint32_t kSupportedTypes[] = {4, 0x001F07FB, 0, 0, 0x00030000};

std::string ReadText(std::span<const uint8_t> field) {
  const auto end = std::find(field.begin(), field.end() - 1, 0);
  return {field.begin(), end};
}

}  // namespace

uint32_t AvMessage::ReadPayloadWord(size_t offset) const {
  return offset + 4 <= payload.size() ? ReadLittleEndian32(&payload[offset]) : 0;
}

std::optional<AvMessage> ReadAvMessage(std::span<const uint8_t> datagram) {
  if (datagram.size() < kAvHeaderSize) return std::nullopt;
  AvMessage message;
  message.group = datagram[0];
  message.type = datagram[kTypeAt];
  message.version = ReadLittleEndian16(&datagram[2]);
  message.number = ReadLittleEndian32(&datagram[4]);
  message.frameSize = ReadLittleEndian32(&datagram[8]);
  message.blockPosition = ReadLittleEndian16(&datagram[12]);
  message.infoSize = ReadLittleEndian16(&datagram[14]);
  message.length = ReadLittleEndian16(&datagram[kLengthAt]);
  message.timeLow = ReadLittleEndian16(&datagram[kTimeLowAt]);
  message.tag = ReadLittleEndian32(&datagram[kTagAt]);
  message.payload = datagram.subspan(kAvHeaderSize);
  const size_t size = size_t{message.length} + (IsSound(message) ? message.infoSize : 0);
  if (size > message.payload.size()) return std::nullopt;
  return message;
}

std::string MakeAvMessage(const AvHeader& header, std::string_view payload) {
  std::string message;
  message.reserve(kAvHeaderSize + payload.size());
  message += static_cast<char>(header.group);
  message += static_cast<char>(header.type);
  AppendLittleEndian16(message, header.version);
  AppendLittleEndian32(message, header.number);
  AppendLittleEndian32(message, header.frameSize);
  for (const uint16_t field :
       {header.blockPosition, header.infoSize, header.length, header.timeLow}) {
    AppendLittleEndian16(message, field);
  }
  AppendLittleEndian32(message, header.tag);
  message += payload;
  return message;
}

std::string MakeAvMessage(AvHeader header, std::initializer_list<uint32_t> payload) {
  std::string bytes;
  for (const uint32_t word : payload) AppendLittleEndian32(bytes, word);
  header.length = static_cast<uint16_t>(bytes.size());
  return MakeAvMessage(header, bytes);
}

void SetTagField(std::string& message, uint32_t tag) {
  std::string bytes;
  AppendLittleEndian32(bytes, tag);
  message.replace(kTagAt, bytes.size(), bytes);
}

void SetTimeField(std::string& message, uint16_t clockMs) {
  std::string bytes;
  AppendLittleEndian16(bytes, clockMs);
  message.replace(kTimeLowAt, bytes.size(), bytes);
}

void SetTypeField(std::string& message, AvType type) {
  message[kTypeAt] = static_cast<char>(type);
}

uint32_t GetCurrentTimestampMs() {
  static const auto start = static_cast<uint32_t>(base::WallClockMs()) - base::clock_ms();
  return start + base::clock_ms();
}

// Writes a log-in request with this payload:
//   account, padded with zeros to fieldSize bytes
//   password, padded with zeros to fieldSize bytes
//   u8   1 if lost video is to be resent
//        3 zero bytes
//        kSupportedTypes, the message types that the client understands
std::string MakeLoginRequest(const AvLoginRequest& login, size_t fieldSize) {
  std::string payload(login.account);
  payload.resize(fieldSize);
  payload += login.password;
  payload.resize(2 * fieldSize);
  payload += static_cast<char>(login.wantsLostVideoResent);
  payload.resize(2 * fieldSize | 4);
  for (const uint32_t word : kSupportedTypes) AppendLittleEndian32(payload, word);
  const auto length = static_cast<uint16_t>(payload.size());
  return MakeAvMessage({.type = AV_PKT_LOGIN, .length = length, .tag = login.serial}, payload);
}

std::optional<AvLoginRequest> ReadLoginRequest(const AvMessage& message) {
  constexpr uint16_t kLastOldVersion = 2;
  const size_t fieldSize =
      message.version <= kLastOldVersion ? kOldLoginFieldSize : kLoginFieldSize;
  const auto payload = message.payload.first(message.length);
  if (payload.size() < 2 * fieldSize) return std::nullopt;
  const size_t supportedTypesAt = 2 * fieldSize | 4;
  const bool hasSupportedTypes =
      message.version >= kLastOldVersion && message.ReadPayloadWord(supportedTypesAt) != 0;
  return AvLoginRequest{
      .serial = message.tag,
      .account = ReadText(payload.first(fieldSize)),
      .password = ReadText(payload.subspan(fieldSize, fieldSize)),
      .wantsLostVideoResent = payload.size() > 2 * fieldSize && payload[2 * fieldSize] != 0,
      .version = message.version,
      .supportsReset = hasSupportedTypes &&
                       (message.ReadPayloadWord(supportedTypesAt + 4) >> AV_PKT_RESET & 1) != 0};
}

// Writes the answer to a log-in, with this payload:
//    0  u8  result
//    8  u8  1 if the device resends lost video
//   12      kSupportedTypes, the message types that the device understands. Only sent to clients
//           with protocol version 2 or later
std::string MakeLoginAnswer(const AvLoginAnswer& answer, uint16_t clientVersion) {
  constexpr uint16_t kNewerVersion = 2;
  std::string payload;
  for (const uint32_t word : {uint32_t{answer.result}, 0u, uint32_t{answer.resends}}) {
    AppendLittleEndian32(payload, word);
  }
  const bool isNewer = clientVersion >= kNewerVersion;
  if (isNewer) {
    for (const uint32_t word : kSupportedTypes) AppendLittleEndian32(payload, word);
  }
  const AvType type = isNewer ? AV_PKT_LOGIN_RESP2 : AV_PKT_LOGIN_RESP;
  const auto length = static_cast<uint16_t>(payload.size());
  return MakeAvMessage(
      {.type = type, .number = answer.serviceType, .length = length, .tag = answer.serial},
      payload);
}

std::optional<AvLoginAnswer> ReadLoginAnswer(const AvMessage& message) {
  if (message.payload.empty()) return std::nullopt;
  return AvLoginAnswer{.serial = message.tag,
                       .serviceType = message.number,
                       .result = message.payload[0],
                       .resends = message.payload.size() > 8 && message.payload[8] != 0};
}

std::string MakeIOCtrlMessage(AvType avType, uint32_t messageNumber, uint32_t ioCtrlType,
                              std::span<const uint8_t> data) {
  std::string payload;
  AppendLittleEndian32(payload, ioCtrlType);
  payload.append(data.begin(), data.end());
  const auto length = static_cast<uint16_t>(payload.size());
  return MakeAvMessage(
      {.type = avType, .number = messageNumber, .length = length, .tag = GetCurrentTimestampMs()},
      payload);
}

std::string WriteIOCtrlAnswer(std::span<const uint8_t> request, AvType type) {
  std::string answer(request.begin(), request.begin() + kAvHeaderSize);
  SetTypeField(answer, type);
  answer[kLengthAt] = answer[kLengthAt + 1] = 0;
  return answer;
}

}  // namespace uidl
