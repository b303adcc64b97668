#include "test_devices/uidl_wire.h"

#include <array>
#include <vector>

#include "test_devices/wire.h"

namespace test_devices {
namespace {

using namespace std::string_literals;

constexpr size_t kHead = 16;

std::string& Key() {
  static std::string& key = *new std::string(kUidlKey);
  return key;
}

uint32_t TurnLeft(uint32_t word, int bits) {
  return word << bits | word >> (32 - bits);
}

std::string TurnWords(std::string block, std::array<int, 4> bits) {
  std::string turned;
  for (size_t i = 0; i < 4; ++i) turned += Little(TurnLeft(ReadLittle32(block, 4 * i), bits[i]));
  return turned;
}

std::string WithKey(std::string bytes) {
  const std::string& key = Key();
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= key[i];
  return bytes;
}

std::string ScrambledBlock(const std::string& block) {
  if (block.size() < 16) {
    const std::string keyed = WithKey(block);
    const std::vector<int> order = block.size() == 2   ? std::vector{1, 0}
                                   : block.size() == 4 ? std::vector{2, 3, 0, 1}
                                   : block.size() == 8 ? std::vector{5, 7, 4, 6, 2, 0, 3, 1}
                                                       : std::vector<int>{};
    if (order.empty()) return keyed;
    std::string mixed;
    for (const int from : order) mixed += keyed[from];
    return mixed;
  }
  const std::string keyed = WithKey(TurnWords(block, {29, 18, 25, 21}));
  std::string mixed;
  for (const int from : {11, 6, 0, 13, 9, 2, 15, 4, 1, 12, 14, 7, 8, 3, 10, 5})
    mixed += keyed[from];
  return TurnWords(mixed, {27, 31, 19, 23});
}

std::string UnscrambledBlock(const std::string& block) {
  if (block.size() < 16) return WithKey(ScrambledBlock(WithKey(block)));
  const std::string mixed = TurnWords(block, {5, 1, 13, 9});
  std::string keyed(16, '\0');
  size_t at = 0;
  for (const int to : {11, 6, 0, 13, 9, 2, 15, 4, 1, 12, 14, 7, 8, 3, 10, 5})
    keyed[to] = mixed[at++];
  return TurnWords(WithKey(keyed), {3, 14, 7, 11});
}

template <class Function>
std::string InBlocks(const std::string& bytes, Function function) {
  std::string changed;
  for (size_t at = 0; at < bytes.size(); at += 16) changed += function(bytes.substr(at, 16));
  return changed;
}

}  // namespace

void SetUidlKey(const std::string& key) {
  Key() = key;
}

std::string UidlMessage(int command, int route, const std::string& rest, int flags) {
  return "\x04\x02\x14"s + char(flags | 2) + Little(uint16_t(rest.size())) + "\0\0"s +
         Little(uint16_t(command)) + char(route) + "\0\0\0\0\0"s + rest;
}

int UidlCommand(const std::string& message) {
  const bool isWhole = message.starts_with("\x04\x02"s) && message.size() >= kHead &&
                       message.size() == kHead + (ReadLittle32(message, 4) & 0xFFFF);
  return isWhole ? ReadLittle32(message, 8) & 0xFFFF : -1;
}

std::string Scrambled(const std::string& message) {
  return InBlocks(message, ScrambledBlock);
}

std::string Unscrambled(const std::string& datagram) {
  return InBlocks(datagram.substr(0, kHead), UnscrambledBlock) +
         (datagram.size() > kHead ? InBlocks(datagram.substr(kHead), UnscrambledBlock) : "");
}

std::string AddressRecord(const sockaddr_in& address) {
  return "\0\2"s + Little(address.sin_port) + Little(address.sin_addr.s_addr) +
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
