#include "uidl/wire/scrambler.h"

#include <atomic>
#include <bit>
#include <cstring>

namespace uidl {
namespace {

// The scrambler works on blocks of four little-endian words.
constexpr size_t kBlockSize = 16;
using Block = std::array<uint32_t, 4>;
using Bytes = std::array<uint8_t, kBlockSize>;
static_assert(std::endian::native == std::endian::little);

constexpr int kFirstRotations[] = {3, 14, 7, 11};
constexpr int kSecondRotations[] = {5, 1, 13, 9};
// Byte i of a reordered block comes from position kByteOrder[i] of the original block.
constexpr Bytes kByteOrder{11, 6, 0, 13, 9, 2, 15, 4, 1, 12, 14, 7, 8, 3, 10, 5};
constexpr Bytes kInverseByteOrder = [] {
  Bytes order{};
  for (size_t i = 0; i < kBlockSize; ++i) order[kByteOrder[i]] = i;
  return order;
}();
// If 2, 4 or 8 bytes of a message are left after its last complete block, they are reordered in
// these ways. Each order only swaps pairs of bytes, so using it a second time restores the bytes.
constexpr uint8_t kByteOrderOf2[] = {1, 0};
constexpr uint8_t kByteOrderOf4[] = {2, 3, 0, 1};
constexpr uint8_t kByteOrderOf8[] = {5, 7, 4, 6, 2, 0, 3, 1};

Block RotateWords(Block block, const int (&rotations)[4], int direction) {
  for (int i = 0; i < 4; ++i) block[i] = std::rotr(block[i], direction * rotations[i]);
  return block;
}

Block XorWithKey(Block block, const Block& key) {
  for (int i = 0; i < 4; ++i) block[i] ^= key[i];
  return block;
}

// Reorders the bytes of a block with shifts. The block then stays in registers, which is several
// times as fast as copying single bytes in memory.
template <const Bytes& order>
Block ReorderBytes(const Block& block) {
  Block mixed{};
#pragma GCC unroll 16
  for (size_t i = 0; i < kBlockSize; ++i) {
    const uint32_t byte = block[order[i] / 4] >> 8 * (order[i] % 4) & 0xFF;
    mixed[i / 4] |= byte << 8 * (i % 4);
  }
  return mixed;
}

std::array<std::atomic<uint32_t>, 4> theKey;

Block LoadKey() {
  Block key;
  for (int i = 0; i < 4; ++i) key[i] = theKey[i].load(std::memory_order_relaxed);
  return key;
}

void ReorderRemainder(std::span<char> bytes) {
  const size_t size = bytes.size();
  const uint8_t* order = size == 2   ? kByteOrderOf2
                         : size == 4 ? kByteOrderOf4
                         : size == 8 ? kByteOrderOf8
                                     : 0;
  if (!order) return;
  for (size_t i = 0; i < size; ++i) {
    if (order[i] > i) std::swap(bytes[i], bytes[order[i]]);
  }
}

// Applies a function to each complete block of 16 bytes. Returns the bytes after the last complete
// block.
template <class Change>
std::span<char> TransformBlocks(std::span<char> bytes, Change transform) {
  for (; bytes.size() >= kBlockSize; bytes = bytes.subspan(kBlockSize)) {
    Block block;
    std::memcpy(&block, bytes.data(), kBlockSize);
    block = transform(block);
    std::memcpy(bytes.data(), &block, kBlockSize);
  }
  return bytes;
}

}  // namespace

void SetScramblerKey(const std::array<uint8_t, 16>& bytes) {
  const auto key = std::bit_cast<Block>(bytes);
  for (int i = 0; i < 4; ++i) theKey[i] = key[i];
}

void Scramble(std::span<char> bytes) {
  const Block key = LoadKey();
  const auto keyBytes = std::bit_cast<Bytes>(key);
  const auto rest = TransformBlocks(bytes, [&](const Block& block) {
    return RotateWords(
        ReorderBytes<kByteOrder>(XorWithKey(RotateWords(block, kFirstRotations, 1), key)),
        kSecondRotations, 1);
  });
  for (size_t i = 0; i < rest.size(); ++i) rest[i] ^= keyBytes[i];
  ReorderRemainder(rest);
}

void Unscramble(std::span<char> bytes) {
  const Block key = LoadKey();
  const auto keyBytes = std::bit_cast<Bytes>(key);
  const auto rest = TransformBlocks(bytes, [&](const Block& block) {
    return RotateWords(
        XorWithKey(ReorderBytes<kInverseByteOrder>(RotateWords(block, kSecondRotations, -1)), key),
        kFirstRotations, -1);
  });
  ReorderRemainder(rest);
  for (size_t i = 0; i < rest.size(); ++i) rest[i] ^= keyBytes[i];
}

}  // namespace uidl
