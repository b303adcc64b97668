// What clients of links say, byte for byte.
#pragma once

#include <string>

#include "test_devices/wire.h"

// Opens the conversation with the key, and its answer.
inline std::string OpenRequest(uint32_t key) {
  return "vlnk-open-------" + test_devices::Little(key);
}
inline const std::string kOpened = "vlnk-opened-----";

inline std::string Packet(uint32_t command, uint32_t value, const std::string& payload,
                          uint32_t session) {
  using namespace std::string_literals;
  using test_devices::Little;
  return "\xAB\xBC\xCD\xDE"s + Little(command) + "\0\0\0\1"s + Little(value) + Little(session) +
         Little(0) + Little(0) + Little(static_cast<uint32_t>(payload.size())) + payload;
}

// The request for a link, straight over TCP, and its answer.
inline std::string OpenLink(uint32_t session) {
  return Packet(20, 0, test_devices::Little(session) + test_devices::Little(2), session);
}
inline std::string LinkOpened(uint32_t session) {
  return Packet(21, 0, test_devices::Little(session) + test_devices::Little(0), session);
}

// A packet over TCP.
inline std::string Message(const std::string& packet) {
  return "\xCE\xFA\xEF\xFE" + test_devices::Little(static_cast<uint32_t>(packet.size())) + packet;
}

// A segment, as datagrams hold one or more: 0 key; 4 81 data, 82 confirmation; 5 pieces that follow;
// 6 u16 window; 8 time; 12 number; 16 next number expected; 20 length; 24 data
inline std::string Segment(uint32_t key, uint32_t number, const std::string& data) {
  using namespace std::string_literals;
  using test_devices::Little;
  return Little(key) + "\x51\0\0\x14"s + Little(1) + Little(number) + Little(0) +
         Little(static_cast<uint32_t>(data.size())) + data;
}

// Confirms the data of a datagram: each brings back its time and number.
inline std::string Confirmation(std::string_view datagram) {
  using namespace std::string_literals;
  using test_devices::Little;
  std::string confirmation;
  while (datagram.size() >= 24) {
    if (datagram[4] == '\x51') {
      confirmation += std::string(datagram.substr(0, 4)) + "\x52\0\0\x14"s +
                      std::string(datagram.substr(8, 8)) + Little(0) + Little(0);
    }
    datagram.remove_prefix(24 + test_devices::ReadLittle32(datagram, 20));
  }
  return confirmation;
}
