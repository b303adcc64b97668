#include "uidl/wire/message.h"

#include <algorithm>

#include "uidl/wire/scrambler.h"

namespace uidl {
namespace {

constexpr uint16_t kMagic = 0x0204;
constexpr uint8_t kProtocolVersion = 20;

}  // namespace

Message::Message(Command command, Direction direction, size_t size) : bytes_(size, '\0') {
  SetNumber16(0, kMagic);
  SetByte(2, kProtocolVersion);
  SetByte(3, kAcceptsPartialScrambling);
  SetNumber16(4, size - kHeaderSize);
  SetNumber16(8, command);
  SetByte(10, direction);
}

std::optional<Message> Message::Read(std::string datagram) {
  if (datagram.size() < kHeaderSize) return std::nullopt;
  Message message(std::move(datagram));
  const std::span<char> bytes(message.bytes_);
  Unscramble(bytes.first(kHeaderSize));
  const size_t size = kHeaderSize + message.Number16(4);
  if (message.Number16(0) != kMagic || message.size() < size) return std::nullopt;

  const std::span rest = bytes.subspan(kHeaderSize);
  const bool isPartly = message.flags() & kIsPartlyScrambled;
  Unscramble(isPartly ? rest.first(std::min(rest.size(), kScrambledStartSize - kHeaderSize))
                      : rest);
  message.bytes_.resize(size);
  return message;
}

sockaddr_in Message::Address(size_t offset) const {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(Byte(offset + 2) << 8 | Byte(offset + 3));
  address.sin_addr.s_addr = Number32(offset + 4);
  return address;
}

void Message::SetAddress(size_t offset, const sockaddr_in& address) {
  SetByte(offset + 1, AF_INET);
  SetNumber16(offset + 2, address.sin_port);
  SetNumber32(offset + 4, address.sin_addr.s_addr);
}

void Message::SetAddresses(size_t offset, std::span<const sockaddr_in> addresses) {
  for (const sockaddr_in& address : addresses) {
    SetAddress(offset, address);
    offset += kAddressSize;
  }
}

std::string Message::Text(size_t offset, size_t length) const {
  if (offset >= bytes_.size()) return {};
  const std::string text = bytes_.substr(offset, length);
  return text.substr(0, text.find('\0'));
}

std::span<const uint8_t> Message::DataFrom(size_t offset) const {
  const auto* begin = reinterpret_cast<const uint8_t*>(bytes_.data());
  offset = std::min(offset, bytes_.size());
  return {begin + offset, bytes_.size() - offset};
}

std::optional<size_t> Message::ReadMessageSize(std::string header) {
  Message message(std::move(header));
  Unscramble(message.bytes_);
  if (message.Number16(0) != kMagic) return std::nullopt;
  return kHeaderSize + message.Number16(4);
}

std::optional<RandomId> Message::SessionId() const {
  constexpr struct {
    Command command;
    size_t minSize;
    size_t idOffset;
    bool requiresFlag;
    size_t shortIdOffset;  // 0 if messages with this command never contain a short id
  } kIdPositions[] = {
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
  // Reliable messages contain the two halves of the id at the offsets 20 and 28.
  const bool isData = command() == MSG_DATA_FROM_CLIENT || command() == MSG_DATA_FROM_DEVICE ||
                      command() == MSG_RLY_DATA_IN1 || command() == MSG_RLY_DATA_IN2;
  if (isData && flags() & kIsReliable) {
    if (flags() & kHasRandomId) return RandomId{Number32(20), Number32(28)};
    // A relayed message without a random id contains only the relay's own id for the session.
    if (command() >= MSG_RLY_DATA_IN1) return std::nullopt;
    return RandomId{Number32(20), 0}.ToShortId();
  }
  for (const auto& position : kIdPositions) {
    if (position.command != command()) continue;
    const bool isLong =
        size() >= position.minSize && (!position.requiresFlag || flags() & kHasRandomId);
    if (isLong) return Id(position.idOffset);
    if (position.shortIdOffset != 0) return RandomId{Number16(position.shortIdOffset), 0};
  }
  return std::nullopt;
}

void Message::SetNumber16(size_t offset, uint16_t number) {
  SetByte(offset, number);
  SetByte(offset + 1, number >> 8);
}

void Message::SetNumber32(size_t offset, uint32_t number) {
  SetNumber16(offset, number);
  SetNumber16(offset + 2, number >> 16);
}

void Message::SetId(size_t offset, const RandomId& id) {
  SetNumber32(offset, id.first);
  SetNumber32(offset + 4, id.second);
}

std::string Message::Scrambled() const {
  std::string bytes = bytes_;
  const std::span<char> all(bytes);
  Scramble(flags() & kIsPartlyScrambled ? all.first(std::min(all.size(), kScrambledStartSize))
                                        : all);
  return bytes;
}

}  // namespace uidl
