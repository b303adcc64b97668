#include "uidl/wire/message.h"

#include <algorithm>

#include "uidl/wire/scrambler.h"

namespace uidl {
namespace {

constexpr uint16_t kMagic = 0x0204;
constexpr uint8_t kProtocolVersion = 20;

}  // namespace

Message::Message(Command command, Route route, size_t size) : bytes_(size, '\0') {
  Set16(0, kMagic);
  SetByte(2, kProtocolVersion);
  SetByte(3, kKnowsThat);
  Set16(4, size - kHeadSize);
  Set16(8, command);
  SetByte(10, route);
}

std::optional<Message> Message::Read(std::string datagram) {
  if (datagram.size() < kHeadSize) return std::nullopt;
  Message message(std::move(datagram));
  const std::span<char> bytes(message.bytes_);
  Unscramble(bytes.first(kHeadSize));
  const size_t size = kHeadSize + message.Number16(4);
  if (message.Number16(0) != kMagic || message.size() < size) return std::nullopt;

  const std::span rest = bytes.subspan(kHeadSize);
  const bool isPartly = message.flags() & kStartIsScrambled;
  Unscramble(isPartly ? rest.first(std::min(rest.size(), kScrambledStart - kHeadSize)) : rest);
  message.bytes_.resize(size);
  return message;
}

sockaddr_in Message::Address(size_t at) const {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(Byte(at + 2) << 8 | Byte(at + 3));
  address.sin_addr.s_addr = Number(at + 4);
  return address;
}

void Message::Set(size_t at, const sockaddr_in& address) {
  SetByte(at + 1, AF_INET);
  Set16(at + 2, address.sin_port);
  Set(at + 4, address.sin_addr.s_addr);
}

void Message::Set(size_t at, std::span<const sockaddr_in> addresses) {
  for (const sockaddr_in& address : addresses) {
    Set(at, address);
    at += kAddressSize;
  }
}

std::string Message::Text(size_t at, size_t length) const {
  if (at >= bytes_.size()) return {};
  const std::string text = bytes_.substr(at, length);
  return text.substr(0, text.find('\0'));
}

std::span<const uint8_t> Message::From(size_t at) const {
  const auto* begin = reinterpret_cast<const uint8_t*>(bytes_.data());
  at = std::min(at, bytes_.size());
  return {begin + at, bytes_.size() - at};
}

std::optional<size_t> Message::ReadSize(std::string head) {
  Message message(std::move(head));
  Unscramble(message.bytes_);
  if (message.Number16(0) != kMagic) return std::nullopt;
  return kHeadSize + message.Number16(4);
}

std::optional<RandomId> Message::SessionId() const {
  constexpr struct {
    Command command;
    size_t shortest;
    size_t idAt;
    bool hasFlag;
    size_t shortIdAt;  // 0 if this command has no short id
  } kPlaces[] = {
      {MSG_DATA_FROM_CLIENT, 28, 20, true, 12},  {MSG_DATA_FROM_DEVICE, 28, 20, true, 12},
      {MSG_RLY_DATA_IN1, 28, 20, true, 0},       {MSG_RLY_DATA_IN2, 28, 20, true, 0},
      {MSG_CLOSE_FROM_CLIENT, 24, 16, true, 12}, {MSG_CLOSE_FROM_DEVICE, 24, 16, true, 12},
      {MSG_RLY_CLOSE_IN1, 24, 16, false, 0},     {MSG_RLY_CLOSE_IN2, 24, 16, false, 0},
      {MSG_ALIVE_FROM_CLIENT, 24, 16, true, 12}, {MSG_ALIVE_FROM_DEVICE, 24, 16, true, 12},
      {MSG_RLY_ALIVE_IN1, 24, 16, true, 0},      {MSG_RLY_ALIVE_IN2, 24, 16, true, 0},
      {MSG_LAN_SEARCH_R, 200, 188, false, 0},    {MSG_KNOCK, 44, 36, false, 0},
      {MSG_KNOCK_R, 44, 36, false, 0},           {MSG_KNOCK_RR, 44, 36, false, 0},
      {MSG_P2P_PUNCH_TO, 132, 116, false, 0},    {MSG_RLY_REQUEST_R, 48, 40, false, 0},
      {MSG_RLY_REQUEST_R2, 48, 40, false, 0},    {MSG_RLY_SESSION_START, 96, 72, false, 0},
  };
  // Reliable messages have their id elsewhere, because they begin with their number.
  const bool isData = command() == MSG_DATA_FROM_CLIENT || command() == MSG_DATA_FROM_DEVICE ||
                      command() == MSG_RLY_DATA_IN1 || command() == MSG_RLY_DATA_IN2;
  if (isData && flags() & kIsReliable) {
    if (flags() & kHasRandomId) return RandomId{Number(20), Number(28)};
    // A relayed message without a random id is identified by the relay's own id for the session.
    if (command() >= MSG_RLY_DATA_IN1) return std::nullopt;
    return RandomId{Number(20), 0}.Short();
  }
  for (const auto& place : kPlaces) {
    if (place.command != command()) continue;
    const bool isLong = size() >= place.shortest && (!place.hasFlag || flags() & kHasRandomId);
    if (isLong) return Id(place.idAt);
    if (place.shortIdAt != 0) return RandomId{Number16(place.shortIdAt), 0};
  }
  return std::nullopt;
}

void Message::Set16(size_t at, uint16_t number) {
  SetByte(at, number);
  SetByte(at + 1, number >> 8);
}

void Message::Set(size_t at, uint32_t number) {
  Set16(at, number);
  Set16(at + 2, number >> 16);
}

void Message::Set(size_t at, const RandomId& id) {
  Set(at, id.first);
  Set(at + 4, id.second);
}

std::string Message::Scrambled() const {
  std::string bytes = bytes_;
  const std::span<char> all(bytes);
  Scramble(flags() & kStartIsScrambled ? all.first(std::min(all.size(), kScrambledStart)) : all);
  return bytes;
}

}  // namespace uidl
