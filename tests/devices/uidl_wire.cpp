#include "test_devices/uidl_wire.h"

#include <array>
#include <vector>

#include "test_devices/wire.h"

namespace test_devices {
namespace {

using namespace std::string_literals;

constexpr size_t kHeaderSize = 16;

std::string& GetKey() {
  static std::string& key = *new std::string(kUidlKey);
  return key;
}

uint32_t RotateLeft(uint32_t word, int bits) {
  return word << bits | word >> (32 - bits);
}

std::string RotateWords(std::string block, std::array<int, 4> bits) {
  std::string rotated;
  for (size_t i = 0; i < 4; ++i)
    rotated += LittleEndian(RotateLeft(ReadLittle32(block, 4 * i), bits[i]));
  return rotated;
}

std::string XorWithKey(std::string bytes) {
  const std::string& key = GetKey();
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= key[i];
  return bytes;
}

std::string ScrambleBlock(const std::string& block) {
  if (block.size() < 16) {
    const std::string keyed = XorWithKey(block);
    const std::vector<int> order = block.size() == 2   ? std::vector{1, 0}
                                   : block.size() == 4 ? std::vector{2, 3, 0, 1}
                                   : block.size() == 8 ? std::vector{5, 7, 4, 6, 2, 0, 3, 1}
                                                       : std::vector<int>{};
    if (order.empty()) return keyed;
    std::string mixed;
    for (const int from : order) mixed += keyed[from];
    return mixed;
  }
  const std::string keyed = XorWithKey(RotateWords(block, {29, 18, 25, 21}));
  std::string mixed;
  for (const int from : {11, 6, 0, 13, 9, 2, 15, 4, 1, 12, 14, 7, 8, 3, 10, 5})
    mixed += keyed[from];
  return RotateWords(mixed, {27, 31, 19, 23});
}

std::string UnscrambleBlock(const std::string& block) {
  if (block.size() < 16) return XorWithKey(ScrambleBlock(XorWithKey(block)));
  const std::string mixed = RotateWords(block, {5, 1, 13, 9});
  std::string keyed(16, '\0');
  size_t at = 0;
  for (const int to : {11, 6, 0, 13, 9, 2, 15, 4, 1, 12, 14, 7, 8, 3, 10, 5})
    keyed[to] = mixed[at++];
  return RotateWords(XorWithKey(keyed), {3, 14, 7, 11});
}

template <class Function>
std::string TransformBlocks(const std::string& bytes, Function function) {
  std::string transformed;
  for (size_t at = 0; at < bytes.size(); at += 16) transformed += function(bytes.substr(at, 16));
  return transformed;
}

}  // namespace

void SetUidlKey(const std::string& key) {
  GetKey() = key;
}

std::string MakeUidlMessage(int command, int route, const std::string& body, int flags) {
  return "\x04\x02\x14"s + char(flags | 2) + LittleEndian(uint16_t(body.size())) + "\0\0"s +
         LittleEndian(uint16_t(command)) + char(route) + "\0\0\0\0\0"s + body;
}

int ReadUidlCommand(const std::string& message) {
  const bool isComplete = message.starts_with("\x04\x02"s) && message.size() >= kHeaderSize &&
                          message.size() == kHeaderSize + (ReadLittle32(message, 4) & 0xFFFF);
  return isComplete ? ReadLittle32(message, 8) & 0xFFFF : -1;
}

std::string ScrambleMessage(const std::string& message) {
  return TransformBlocks(message, ScrambleBlock);
}

std::string UnscrambleMessage(const std::string& datagram) {
  return TransformBlocks(datagram.substr(0, kHeaderSize), UnscrambleBlock) +
         (datagram.size() > kHeaderSize
              ? TransformBlocks(datagram.substr(kHeaderSize), UnscrambleBlock)
              : "");
}

std::string MakeAddressRecord(const sockaddr_in& address) {
  return "\0\2"s + LittleEndian(address.sin_port) + LittleEndian(address.sin_addr.s_addr) +
         std::string(8, '\0');
}

sockaddr_in ReadAddress(const std::string& message, size_t at) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = ReadLittle32(message, at) >> 16;
  address.sin_addr.s_addr = ReadLittle32(message, at + 4);
  return address;
}

}  // namespace test_devices
