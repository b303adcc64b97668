// The messages of a media channel, each a datagram of its own. All numbers are little-endian:
//
//    0  u8   group: 1 for pictures and sound, 0 for everything else
//    1  u8   type
//    2  u16  version of the sender's protocol
//    4  u32  number
//    8       of pictures and sound
//   16  u16  length of the payload
//   18       of pictures
//   20  u32  tag: the sender's clock; in a log-in its serial number
//   24       payload
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace uidl {

enum AvType : uint8_t {
  AV_PKT_LOGIN = 0,
  AV_PKT_LOGIN_RESP = 1,    // payload: u8 result, then what the device can do
  AV_PKT_LOGIN_RESP2 = 20,  // the same, with more of that
  AV_PKT_IOCTRL = 112,      // payload: u32 type, then up to kLongestIOCtrl bytes
  AV_PKT_IOCTRL_ACK = 113,
};

constexpr size_t kLongestIOCtrl = 1020;

// One of group 0.
struct AvMessage {
  uint8_t type;
  uint32_t number;
  std::span<const uint8_t> payload;
};

// Nothing for pictures and sound, and for what isn't whole.
std::optional<AvMessage> ReadAvMessage(std::span<const uint8_t> datagram);

// Account and password are shorter than the fields that the device has for them.
std::string LoginRequest(std::string_view account, std::string_view password, size_t fieldSize,
                         uint32_t serial);
std::string IOCtrlRequest(uint32_t number, uint32_t type, std::span<const uint8_t> data);
// The request as it came is what tells its sender the round trip.
std::string IOCtrlAnswer(std::span<const uint8_t> request);

}  // namespace uidl
