#include "uidl/media/av_message.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/clock.h"

namespace uidl {
namespace {

using base::AppendLittle16;
using base::AppendLittle32;
using base::ReadLittle16;
using base::ReadLittle32;

constexpr size_t kTypeAt = 1;
constexpr size_t kLengthAt = 16;
constexpr size_t kTimeLowAt = 18;
constexpr size_t kTagAt = 20;

bool IsSound(const AvHead& head) {
  switch (head.type) {
    case AV_PKT_AUDIO:
    case AV_PKT_AUDIO_RESENT:
    case AV_PKT_AUDIO2:
    case AV_PKT_AUDIO2_RESENT:
      return head.group == kMedia;
    default:
      return false;
  }
}

// The message types that this library understands: the number of 32-bit words that follow, then one
// bit for each type.
constexpr uint32_t kUnderstood[] = {4, 0x001F07FB, 0, 0, 0x00030000};

std::string ReadText(std::span<const uint8_t> field) {
  const auto end = std::find(field.begin(), field.end() - 1, 0);
  return {field.begin(), end};
}

}  // namespace

uint32_t AvMessage::Word(size_t at) const {
  return at + 4 <= payload.size() ? ReadLittle32(&payload[at]) : 0;
}

std::optional<AvMessage> ReadAvMessage(std::span<const uint8_t> datagram) {
  if (datagram.size() < kAvHeadSize) return std::nullopt;
  AvMessage message;
  message.group = datagram[0];
  message.type = datagram[kTypeAt];
  message.version = ReadLittle16(&datagram[2]);
  message.number = ReadLittle32(&datagram[4]);
  message.frameSize = ReadLittle32(&datagram[8]);
  message.position = ReadLittle16(&datagram[12]);
  message.infoSize = ReadLittle16(&datagram[14]);
  message.length = ReadLittle16(&datagram[kLengthAt]);
  message.timeLow = ReadLittle16(&datagram[kTimeLowAt]);
  message.tag = ReadLittle32(&datagram[kTagAt]);
  message.payload = datagram.subspan(kAvHeadSize);
  const size_t size = size_t{message.length} + (IsSound(message) ? message.infoSize : 0);
  if (size > message.payload.size()) return std::nullopt;
  return message;
}

std::string WriteAvMessage(const AvHead& head, std::string_view payload) {
  std::string message;
  message.reserve(kAvHeadSize + payload.size());
  message += static_cast<char>(head.group);
  message += static_cast<char>(head.type);
  AppendLittle16(message, head.version);
  AppendLittle32(message, head.number);
  AppendLittle32(message, head.frameSize);
  for (const uint16_t field : {head.position, head.infoSize, head.length, head.timeLow}) {
    AppendLittle16(message, field);
  }
  AppendLittle32(message, head.tag);
  message += payload;
  return message;
}

std::string WriteAvMessage(AvHead head, std::initializer_list<uint32_t> payload) {
  std::string bytes;
  for (const uint32_t word : payload) AppendLittle32(bytes, word);
  head.length = static_cast<uint16_t>(bytes.size());
  return WriteAvMessage(head, bytes);
}

void SetTag(std::string& message, uint32_t tag) {
  std::string bytes;
  AppendLittle32(bytes, tag);
  message.replace(kTagAt, bytes.size(), bytes);
}

void SetTimeLow(std::string& message, uint16_t time) {
  std::string bytes;
  AppendLittle16(bytes, time);
  message.replace(kTimeLowAt, bytes.size(), bytes);
}

void SetType(std::string& message, AvType type) {
  message[kTypeAt] = static_cast<char>(type);
}

uint32_t AvClock() {
  static const auto start = static_cast<uint32_t>(base::WallClockMs()) - base::clock_ms();
  return start + base::clock_ms();
}

// Writes a log-in request. Its payload, in this order:
//   account and password, padded with zeros to fieldSize bytes each
//   u8   1 if lost video is to be resent
//        3 zero bytes
//        kSupportedTypes, the message types that the client understands
std::string WriteLogin(const AvLogin& login, size_t fieldSize) {
  std::string payload(login.account);
  payload.resize(fieldSize);
  payload += login.password;
  payload.resize(2 * fieldSize);
  payload += static_cast<char>(login.wantsResending);
  payload.resize(2 * fieldSize | 4);
  for (const uint32_t word : kUnderstood) AppendLittle32(payload, word);
  const auto length = static_cast<uint16_t>(payload.size());
  return WriteAvMessage({.type = AV_PKT_LOGIN, .length = length, .tag = login.serial}, payload);
}

std::optional<AvLogin> ReadLogin(const AvMessage& message) {
  constexpr uint16_t kLastOldVersion = 2;
  const size_t fieldSize = message.version <= kLastOldVersion ? kOldLoginField : kLoginField;
  const auto payload = message.payload.first(message.length);
  if (payload.size() < 2 * fieldSize) return std::nullopt;
  const size_t wordsAt = 2 * fieldSize | 4;
  const bool hasWords = message.version >= kLastOldVersion && message.Word(wordsAt) != 0;
  return AvLogin{.serial = message.tag,
                 .account = ReadText(payload.first(fieldSize)),
                 .password = ReadText(payload.subspan(fieldSize, fieldSize)),
                 .wantsResending = payload.size() > 2 * fieldSize && payload[2 * fieldSize] != 0,
                 .version = message.version,
                 .knowsResets = hasWords && (message.Word(wordsAt + 4) >> AV_PKT_RESET & 1) != 0};
}

// Writes the answer to a log-in. Its payload:
//    0  u8  result
//    8  u8  1 if the device resends lost video
//   12      kSupportedTypes, the message types that the device understands; not for old clients
std::string WriteLoginAnswer(const AvLoginAnswer& answer, uint16_t clientVersion) {
  constexpr uint16_t kNewerVersion = 2;
  std::string payload;
  for (const uint32_t word : {uint32_t{answer.result}, 0u, uint32_t{answer.resends}}) {
    AppendLittle32(payload, word);
  }
  const bool isNewer = clientVersion >= kNewerVersion;
  if (isNewer) {
    for (const uint32_t word : kUnderstood) AppendLittle32(payload, word);
  }
  const AvType type = isNewer ? AV_PKT_LOGIN_RESP2 : AV_PKT_LOGIN_RESP;
  const auto length = static_cast<uint16_t>(payload.size());
  return WriteAvMessage(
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

std::string WriteIOCtrl(AvType type, uint32_t number, uint32_t ioType,
                        std::span<const uint8_t> data) {
  std::string payload;
  AppendLittle32(payload, ioType);
  payload.append(data.begin(), data.end());
  const auto length = static_cast<uint16_t>(payload.size());
  return WriteAvMessage({.type = type, .number = number, .length = length, .tag = AvClock()},
                        payload);
}

std::string WriteIOCtrlAnswer(std::span<const uint8_t> request, AvType type) {
  std::string answer(request.begin(), request.begin() + kAvHeadSize);
  SetType(answer, type);
  answer[kLengthAt] = answer[kLengthAt + 1] = 0;
  return answer;
}

}  // namespace uidl
