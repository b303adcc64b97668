// The messages that clients, devices and servers exchange. Each message is one datagram with a
// header of 16 bytes. Fields of the header, by byte offset:
//
//    0  u16  magic number 0x0204
//    2  u8   protocol version of the sender
//    3  u8   flags (Message::Flag)
//    4  u16  length of the data after the header
//    6  u16  sequence number
//    8  u16  command
//   10  u8   direction, for example from a device to a server
//   11  u8   more flags, whose meaning depends on the command
//   12  u16  the relay's id for the session; without a relay, the short form of the session's id
//   14  u8   channel
//   15  u8   1 in a search for all devices
//
// Numbers are little-endian. Messages are scrambled before they are sent.
#pragma once

#include <netinet/in.h>

#include <compare>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/socket.h"

namespace uidl {

enum Command : uint16_t {
  MSG_DEVICE_DENIED = 0x000A,
  MSG_QUERY_DEVICE2 = 0x000B,
  MSG_QUERY_DEVICE2_R = 0x000C,
  MSG_QUERY_DEVICE2_BLOCKED = 0x000D,
  MSG_DEV_LOGIN_R = 0x0102,
  MSG_RLY_KNOCK = 0x0103,
  MSG_DEV_LOGIN1 = 0x0105,
  MSG_DEV_LOGIN1_R = 0x0106,
  MSG_DEV_LOGIN_BLOCKED = 0x0108,
  MSG_DEV_LOGIN_SLEEP_ON = 0x0109,
  MSG_DEV_LOGIN_SLEEP_OFF = 0x010A,
  MSG_SLEEPING_DEVICE = 0x0114,
  MSG_P2P_REQUEST = 0x0203,
  MSG_RLY_REQUEST = 0x0205,
  MSG_RLY_REQUEST_R = 0x0206,
  MSG_RLY_REQUEST2 = 0x0207,
  MSG_RLY_REQUEST_R2 = 0x0208,
  MSG_RLY_SESSION_INFO_REQUEST = 0x0209,
  MSG_PRECHECK = 0x0211,
  MSG_PRECHECK_R = 0x0212,
  MSG_PRECHECK_ERR = 0x0213,
  MSG_PRECHECK2 = 0x0214,
  MSG_PRECHECK2_R = 0x0215,
  MSG_PRECHECK_UNKNOWN = 0x0227,
  MSG_WAKEUP = 0x0228,
  MSG_PRECHECK_SLEEPING = 0x0229,
  MSG_P2P_PUNCH_TO = 0x0301,
  MSG_RLY_SESSION_START = 0x0303,
  MSG_RLY_SESSION_START_R = 0x030C,
  MSG_KNOCK = 0x0401,
  MSG_KNOCK_R = 0x0402,
  MSG_KNOCK_RR = 0x0404,
  MSG_DATA_FROM_CLIENT = 0x0407,
  MSG_DATA_FROM_DEVICE = 0x0408,
  MSG_CLOSE_FROM_CLIENT = 0x0417,
  MSG_CLOSE_FROM_DEVICE = 0x0418,
  MSG_ALIVE_FROM_CLIENT = 0x0427,
  MSG_ALIVE_FROM_DEVICE = 0x0428,
  MSG_RLY_DATA_IN1 = 0x0501,
  MSG_RLY_DATA_FROM_DEVICE = 0x0502,
  MSG_RLY_DATA_IN2 = 0x0503,
  MSG_RLY_DATA_FROM_CLIENT = 0x0504,
  MSG_RLY_CLOSE_IN1 = 0x0511,
  MSG_RLY_CLOSE_FROM_DEVICE = 0x0512,
  MSG_RLY_CLOSE_IN2 = 0x0513,
  MSG_RLY_CLOSE_FROM_CLIENT = 0x0514,
  MSG_RLY_ALIVE_IN1 = 0x0521,
  MSG_RLY_ALIVE_FROM_DEVICE = 0x0522,
  MSG_RLY_ALIVE_IN2 = 0x0523,
  MSG_RLY_ALIVE_FROM_CLIENT = 0x0524,
  MSG_LAN_SEARCH = 0x0601,
  MSG_LAN_SEARCH_R = 0x0602,
  MSG_LAN_SEARCH2 = 0x0603,
  MSG_CONNECT_SUCCESS = 0x0801,
  MSG_QUERY_CAPABILITY = 0x0802,
  MSG_QUERY_CAPABILITY_R = 0x0803,
  MSG_CONNECT_RESULT = 0x0804,
  MSG_CONNECT_ERROR_CODE = 0x0805,
  MSG_DIAG_HELLO = 0x0A01,
  MSG_DIAG_HELLO_R = 0x0A02,
  MSG_DIAG_HELLO_R_BLOCKED = 0x0A03,
  MSG_RTT_PROBE = 0x0A07,
  MSG_RTT_PROBE_R = 0x0A08,
  MSG_QUERY_DEVICE4_R = 0x1005,
  MSG_QUERY_DEVICE4_BLOCKED = 0x1006,
  MSG_QUERY_DEVICE5 = 0x1007,
  MSG_QUERY_DEVICE5_R = 0x1008,
  MSG_QUERY_DEVICE5_BLOCKED = 0x1009,
  MSG_QUERY_DEVICE6_R = 0x100A,
  MSG_HELLO = 0x8003,
  MSG_HELLO_R = 0x8004,
  MSG_HELLO_R_BLOCKED = 0x8005,
  // Ignored by the receiver. Makes the sender's router accept packets from the receiver.
  MSG_PROBE = 0xFFFF,
};

enum Direction : uint8_t {
  kToClient = 0x12,
  kFromDeviceToServer = 0x14,
  kToMaster = 0x18,
  kToDevice = 0x21,
  kToServer = 0x24,
  kToPeer = 0x33,
  kToPunchingServer = 0x34,
  kHello = 0x3F,
};

constexpr size_t kHeaderSize = 16;
constexpr size_t kUidLength = 20;
constexpr uint32_t kLibraryVersion = 0x03010521;  // 3.1.5.33

// Whether this side of a session is the client or the device.
enum class Role { kClient, kDevice };

// The random id that identifies a session in messages. Older devices know only its lowest 16 bits.
struct RandomId {
  uint32_t first;
  uint32_t second;

  RandomId ToShortId() const { return {first & 0xFFFF, 0}; }
  bool operator==(const RandomId&) const = default;
  auto operator<=>(const RandomId&) const = default;
};

using base::IsSameAddress;

constexpr size_t kAddressSize = 16;  // size of an address in a message

// Reads and writes the fields of a message by their byte offsets.
class Message {
 public:
  enum Flag : uint8_t {
    kIsPartlyScrambled = 1,         // only the first 64 bytes of the message are scrambled
    kAcceptsPartialScrambling = 2,  // the sender can read messages with the flag kIsPartlyScrambled
    kIsReliable = 4,
    kHasRandomId = 8,
  };

  // Makes a message with this total size. Fills in the header, and sets all bytes after it to zero.
  Message(Command command, Direction direction, size_t size);
  // Unscrambles a received datagram. Returns nullopt if it isn't a message.
  static std::optional<Message> Read(std::string datagram);
  // Returns the size of the message that starts with this scrambled header, or nullopt if it isn't
  // the header of a message. Used for messages that arrive in a TCP stream.
  static std::optional<size_t> ReadMessageSize(std::string header);

  Command command() const { return static_cast<Command>(Number16(8)); }
  uint8_t flags() const { return Byte(3); }
  uint8_t channel() const { return Byte(14); }
  size_t size() const { return bytes_.size(); }

  // These functions return the number at an offset. Bytes after the end of the message count as 0.
  uint8_t Byte(size_t offset) const { return offset < bytes_.size() ? bytes_[offset] : 0; }
  uint16_t Number16(size_t offset) const { return Byte(offset) | Byte(offset + 1) << 8; }
  uint32_t Number32(size_t offset) const {
    return Number16(offset) | uint32_t{Number16(offset + 2)} << 16;
  }
  RandomId Id(size_t offset) const { return {Number32(offset), Number32(offset + 4)}; }
  // Returns the address at an offset. An address takes 16 bytes: the port (u16) is at byte 2, and
  // the IPv4 address at byte 4, both big-endian. Port 0 means that there is no address.
  sockaddr_in Address(size_t offset) const;
  // Returns the string at an offset. It ends at the first NUL, or after "length" bytes.
  std::string Text(size_t offset, size_t length) const;
  std::span<const uint8_t> DataFrom(size_t offset) const;

  // Returns the session id that the message contains, or nullopt if it contains none. Messages of
  // older peers have only the id's short form.
  std::optional<RandomId> SessionId() const;

  // These functions write a field, which must lie inside the message.
  void SetByte(size_t offset, uint8_t number) { bytes_.at(offset) = static_cast<char>(number); }
  void SetNumber16(size_t offset, uint16_t number);
  void SetNumber32(size_t offset, uint32_t number);
  void SetId(size_t offset, const RandomId& id);
  void SetAddress(size_t offset, const sockaddr_in& address);
  void SetAddresses(size_t offset, std::span<const sockaddr_in> addresses);
  void SetText(size_t offset, std::string_view text) { bytes_.replace(offset, text.size(), text); }

  // Returns the message as it is sent: scrambled completely, or only at its start.
  std::string Scrambled() const;

  // How many bytes are scrambled in a message with the flag kIsPartlyScrambled.
  static constexpr size_t kScrambledStartSize = 64;

 private:
  explicit Message(std::string bytes) : bytes_(std::move(bytes)) {}

  std::string bytes_;
};

}  // namespace uidl
