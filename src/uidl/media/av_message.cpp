#include "uidl/media/av_message.h"

#include "base/bytes.h"
#include "base/clock.h"

namespace uidl {

namespace {

using base::AppendLittle32;
using base::ReadLittle32;

constexpr size_t kHeadSize = 24;
constexpr size_t kTypeAt = 1;
constexpr size_t kLengthAt = 16;
constexpr uint32_t kVersion = 8;

std::string Head(AvType type, uint32_t number, uint32_t length, uint32_t tag) {
  std::string head;
  AppendLittle32(head, uint32_t{type} << 8 | kVersion << 16);
  for (const uint32_t field : {number, 0u, 0u, length, tag}) AppendLittle32(head, field);
  return head;
}

}  // namespace

std::optional<AvMessage> ReadAvMessage(std::span<const uint8_t> datagram) {
  if (datagram.size() < kHeadSize || datagram[0] != 0) return std::nullopt;
  const size_t length = ReadLittle32(&datagram[kLengthAt]) & 0xffff;
  if (length > datagram.size() - kHeadSize) return std::nullopt;
  return AvMessage{.type = datagram[kTypeAt],
                   .number = ReadLittle32(&datagram[4]),
                   .payload = datagram.subspan(kHeadSize, length)};
}

std::string LoginRequest(std::string_view account, std::string_view password, size_t fieldSize,
                         uint32_t serial) {
  constexpr char kResendsPictures = 1;
  // What the client understands: their number, then a bit for each type of message.
  constexpr uint32_t kTypes[] = {4, 0x001F07FB, 0, 0, 0x00030000};

  std::string payload(account);
  payload.resize(fieldSize);
  payload += password;
  payload.resize(2 * fieldSize);
  payload += kResendsPictures;
  payload.resize(2 * fieldSize | 4);
  for (const uint32_t word : kTypes) AppendLittle32(payload, word);
  return Head(AV_PKT_LOGIN, 0, payload.size(), serial) + payload;
}

std::string IOCtrlRequest(uint32_t number, uint32_t type, std::span<const uint8_t> data) {
  const auto now = static_cast<uint32_t>(base::WallClockMs());
  std::string message = Head(AV_PKT_IOCTRL, number, sizeof(type) + data.size(), now);
  AppendLittle32(message, type);
  message.append(data.begin(), data.end());
  return message;
}

std::string IOCtrlAnswer(std::span<const uint8_t> request) {
  std::string answer(request.begin(), request.begin() + kHeadSize);
  answer[kTypeAt] = AV_PKT_IOCTRL_ACK;
  answer[kLengthAt] = answer[kLengthAt + 1] = 0;
  return answer;
}

}  // namespace uidl
