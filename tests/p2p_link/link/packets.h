// Builds the messages that clients send to devices, without using the library's own code.
#pragma once

#include <string>

#include "test_devices/wire.h"

// Returns the request that opens a connection with this key.
inline std::string MakeConnectionRequest(uint32_t key) {
  return "vlnk-open-------" + test_devices::LittleEndian(key);
}
// The device's answer to a request from MakeConnectionRequest.
inline const std::string kConnectionAnswer = "vlnk-opened-----";

inline std::string MakePacket(uint32_t command, uint32_t value, const std::string& payload,
                              uint32_t session) {
  using namespace std::string_literals;
  using test_devices::LittleEndian;
  return "\xAB\xBC\xCD\xDE"s + LittleEndian(command) + "\0\0\0\1"s + LittleEndian(value) +
         LittleEndian(session) + LittleEndian(0) + LittleEndian(0) +
         LittleEndian(static_cast<uint32_t>(payload.size())) + payload;
}

// Returns the request that opens a link with this session id. The request names TCP as the type of
// the link.
inline std::string MakeLinkRequest(uint32_t session) {
  return MakePacket(20, 0, test_devices::LittleEndian(session) + test_devices::LittleEndian(2),
                    session);
}
// Returns the device's answer to a request from MakeLinkRequest.
inline std::string MakeLinkAnswer(uint32_t session) {
  return MakePacket(21, 0, test_devices::LittleEndian(session) + test_devices::LittleEndian(0),
                    session);
}

// Returns the packet with the header that every message over TCP needs.
inline std::string MakeTcpMessage(const std::string& packet) {
  return "\xCE\xFA\xEF\xFE" + test_devices::LittleEndian(static_cast<uint32_t>(packet.size())) +
         packet;
}

// Returns a data segment. Datagrams contain one or more segments with these fields:
//
//     0  u32  key
//     4  u8   81 data, 82 acknowledgement
//     5  u8   number of fragments that follow
//     6  u16  window
//     8  u32  time
//    12  u32  sequence number
//    16  u32  next expected number
//    20  u32  size of the data, which follows
inline std::string MakeSegment(uint32_t key, uint32_t number, const std::string& data) {
  using namespace std::string_literals;
  using test_devices::LittleEndian;
  return LittleEndian(key) + "\x51\0\0\x14"s + LittleEndian(1) + LittleEndian(number) +
         LittleEndian(0) + LittleEndian(static_cast<uint32_t>(data.size())) + data;
}

// Returns acknowledgements for all data segments in the datagram. Each acknowledgement repeats the
// time and the number of its segment.
inline std::string MakeAcknowledgement(std::string_view datagram) {
  using namespace std::string_literals;
  using test_devices::LittleEndian;
  std::string acknowledgements;
  while (datagram.size() >= 24) {
    if (datagram[4] == '\x51') {
      acknowledgements += std::string(datagram.substr(0, 4)) + "\x52\0\0\x14"s +
                          std::string(datagram.substr(8, 8)) + LittleEndian(0) + LittleEndian(0);
    }
    datagram.remove_prefix(24 + test_devices::ReadLittle32(datagram, 20));
  }
  return acknowledgements;
}
