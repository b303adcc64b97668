#include "uidl/message.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "base/settings.h"

namespace uidl {
namespace {

constexpr uint16_t kMagic = 0x0204;
constexpr uint8_t kProtocolVersion = 20;
constexpr size_t kScrambledStart = 64;  // of a message of which no more is scrambled

// The scrambler works on blocks of four little-endian words.
constexpr size_t kBlockSize = 16;
using Block = std::array<uint32_t, 4>;
using Bytes = std::array<uint8_t, kBlockSize>;
static_assert(std::endian::native == std::endian::little);

constexpr int kFirstTurns[] = {3, 14, 7, 11};
constexpr int kSecondTurns[] = {5, 1, 13, 9};
// Where each byte comes from.
constexpr Bytes kOrder{11, 6, 0, 13, 9, 2, 15, 4, 1, 12, 14, 7, 8, 3, 10, 5};
constexpr Bytes kOldOrder = [] {
  Bytes order{};
  for (size_t i = 0; i < kBlockSize; ++i) order[kOrder[i]] = i;
  return order;
}();
// Those of a last block that isn't full: each swaps bytes in pairs.
constexpr uint8_t kOrderOf2[] = {1, 0};
constexpr uint8_t kOrderOf4[] = {2, 3, 0, 1};
constexpr uint8_t kOrderOf8[] = {5, 7, 4, 6, 2, 0, 3, 1};

Block Turn(Block block, const int (&turns)[4], int direction) {
  for (int i = 0; i < 4; ++i) block[i] = std::rotr(block[i], direction * turns[i]);
  return block;
}

Block WithKey(Block block, const Block& key) {
  for (int i = 0; i < 4; ++i) block[i] ^= key[i];
  return block;
}

// Works in registers: going through memory a byte at a time takes several times as long.
template <const Bytes& order>
Block Mix(const Block& block) {
  Block mixed{};
#pragma GCC unroll 16
  for (size_t i = 0; i < kBlockSize; ++i) {
    const uint32_t byte = block[order[i] / 4] >> 8 * (order[i] % 4) & 0xFF;
    mixed[i / 4] |= byte << 8 * (i % 4);
  }
  return mixed;
}

void SwapBytes(std::span<char> bytes) {
  const size_t size = bytes.size();
  const uint8_t* order = size == 2 ? kOrderOf2 : size == 4 ? kOrderOf4 : size == 8 ? kOrderOf8 : 0;
  if (!order) return;
  for (size_t i = 0; i < size; ++i) {
    if (order[i] > i) std::swap(bytes[i], bytes[order[i]]);
  }
}

// Changes every whole block and answers the rest.
template <class Change>
std::span<char> ChangeBlocks(std::span<char> bytes, Change change) {
  for (; bytes.size() >= kBlockSize; bytes = bytes.subspan(kBlockSize)) {
    Block block;
    std::memcpy(&block, bytes.data(), kBlockSize);
    block = change(block);
    std::memcpy(bytes.data(), &block, kBlockSize);
  }
  return bytes;
}

void Scramble(std::span<char> bytes) {
  const auto& keyBytes = base::settings().uidlKey;
  const auto key = std::bit_cast<Block>(keyBytes);
  const auto rest = ChangeBlocks(bytes, [&](const Block& block) {
    return Turn(Mix<kOrder>(WithKey(Turn(block, kFirstTurns, 1), key)), kSecondTurns, 1);
  });
  for (size_t i = 0; i < rest.size(); ++i) rest[i] ^= keyBytes[i];
  SwapBytes(rest);
}

void Unscramble(std::span<char> bytes) {
  const auto& keyBytes = base::settings().uidlKey;
  const auto key = std::bit_cast<Block>(keyBytes);
  const auto rest = ChangeBlocks(bytes, [&](const Block& block) {
    return Turn(WithKey(Mix<kOldOrder>(Turn(block, kSecondTurns, -1)), key), kFirstTurns, -1);
  });
  SwapBytes(rest);
  for (size_t i = 0; i < rest.size(); ++i) rest[i] ^= keyBytes[i];
}

}  // namespace

bool IsSame(const sockaddr_in& one, const sockaddr_in& other) {
  return one.sin_addr.s_addr == other.sin_addr.s_addr && one.sin_port == other.sin_port;
}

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
    size_t shortIdAt;  // 0: there is none
  } kPlaces[] = {
      {MSG_DATA_FROM_DEVICE, 28, 20, true, 12},
      {MSG_RLY_DATA_IN1, 28, 20, true, 0},
      {MSG_RLY_DATA_IN2, 28, 20, true, 0},
      {MSG_CLOSE_FROM_DEVICE, 24, 16, true, 12},
      {MSG_RLY_CLOSE_IN1, 24, 16, false, 0},
      {MSG_RLY_CLOSE_IN2, 24, 16, false, 0},
      {MSG_ALIVE_FROM_DEVICE, 24, 16, true, 12},
      {MSG_RLY_ALIVE_IN1, 24, 16, true, 0},
      {MSG_RLY_ALIVE_IN2, 24, 16, true, 0},
      {MSG_LAN_SEARCH_R, 200, 188, false, 0},
      {MSG_KNOCK, 44, 36, false, 0},
      {MSG_KNOCK_R, 44, 36, false, 0},
      {MSG_KNOCK_RR, 44, 36, false, 0},
      {MSG_P2P_PUNCH_TO, 132, 116, false, 0},
      {MSG_RLY_REQUEST_R, 48, 40, false, 0},
      {MSG_RLY_REQUEST_R2, 48, 40, false, 0},
      {MSG_RLY_SESSION_START, 96, 72, false, 0},
  };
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
  Scramble(bytes);
  return bytes;
}

}  // namespace uidl
