// The messages of devices with a 20-character id and of their servers, as they stand on the wire:
//   0 04 02; 2 u8 version; 3 u8 flags: 1 only 64 bytes are scrambled, 8 has a random id; 4 u16 size
//   behind the head; 6 u16 sequence; 8 u16 command; 10 u8 route; 12 u16 short id; 14 u8 channel;
//   16 the rest
#pragma once

#include <netinet/in.h>

#include <string>

namespace test_devices {

constexpr char kUidlKey[] = "simulated key 01";
// For peers that have another one. To be called before there are messages.
void SetUidlKey(const std::string& key);

std::string UidlMessage(int command, int route, const std::string& rest, int flags = 0);
// -1 for what isn't a whole message.
int UidlCommand(const std::string& message);

std::string Scrambled(const std::string& message);
std::string Unscrambled(const std::string& datagram);

// 1 u8 2; 2 u16 port and 4 address, big-endian; 16 bytes
std::string AddressRecord(const sockaddr_in& address);
sockaddr_in ReadAddress(const std::string& message, size_t at);

}  // namespace test_devices
