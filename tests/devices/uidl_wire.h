// Reads and writes the messages of devices with a 20-character id, and of their servers. Numbers
// are little-endian:
//
//   0       04 02
//   2  u8   version
//   3  u8   flags: 1 if only 64 bytes are scrambled, 8 if the message contains a random id
//   4  u16  size of the body
//   6  u16  sequence number
//   8  u16  command
//  10  u8   route
//  12  u16  short id of the session
//  14  u8   channel
//  16       body
#pragma once

#include <netinet/in.h>

#include <string>

namespace test_devices {

constexpr char kUidlKey[] = "simulated key 01";
// Sets another key for all messages. Must be called before the first message is sent.
void SetUidlKey(const std::string& key);

std::string MakeUidlMessage(int command, int route, const std::string& body, int flags = 0);
// Returns -1 if the message is incomplete or malformed.
int ReadUidlCommand(const std::string& message);

std::string ScrambleMessage(const std::string& message);
std::string UnscrambleMessage(const std::string& datagram);

// Returns the bytes that represent an address in a message. Unlike in the rest of a message, the
// numbers are big-endian:
//
//   0  u16  always 2, which stands for IPv4
//   2  u16  port
//   4  u32  address
//   8       eight zeros
std::string MakeAddressRecord(const sockaddr_in& address);
sockaddr_in ReadAddress(const std::string& message, size_t at);

}  // namespace test_devices
