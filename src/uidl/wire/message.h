// What this kit exchanges with devices and their servers. Each message is one datagram:
//
//    0  u16  0x0204                         10  u8   from whom to whom
//    2  u8   the sender's protocol version  11  u8   flags of an answer
//    3  u8   flags                          12  u16  id of a session through a relay
//    4  u16  length of what follows the     14  u8   channel
//            head                           15  u8   1: a search that was asked for
//    6  u16  sequence number                16       the rest
//    8  u16  command
//
// Numbers are little-endian. All of it travels scrambled.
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
  MSG_PROBE = 0xFFFF,  // nobody minds it
};

enum Route : uint8_t {
  kToClient = 0x12,
  kFromDeviceToServer = 0x14,
  kToMaster = 0x18,
  kToDevice = 0x21,
  kToServer = 0x24,
  kToPeer = 0x33,
  kToPunchingServer = 0x34,
  kHello = 0x3F,
};

constexpr size_t kHeadSize = 16;
constexpr size_t kUidLength = 20;
constexpr uint32_t kKitVersion = 0x03010521;  // 3.1.5.33

// Which end of a session this side is.
enum class Role { kClient, kDevice };

// Names a session on the wire. Older devices know only 16 bits of it.
struct RandomId {
  uint32_t first;
  uint32_t second;

  RandomId Short() const { return {first & 0xFFFF, 0}; }
  bool operator==(const RandomId&) const = default;
  auto operator<=>(const RandomId&) const = default;
};

using base::IsSame;

constexpr size_t kAddressSize = 16;  // of an address in a message

// A message's bytes, by their offsets.
class Message {
 public:
  enum Flag : uint8_t {
    kStartIsScrambled = 1,  // and the rest isn't
    kKnowsThat = 2,         // the sender can read such messages
    kIsReliable = 4,
    kHasRandomId = 8,
  };

  // All zeros behind the head.
  Message(Command command, Route route, size_t size);
  // Nothing for a datagram that isn't a message.
  static std::optional<Message> Read(std::string datagram);
  // In a stream: the size of the whole message that begins with this head. Nothing if it isn't one.
  static std::optional<size_t> ReadSize(std::string head);

  Command command() const { return static_cast<Command>(Number16(8)); }
  uint8_t flags() const { return Byte(3); }
  uint8_t channel() const { return Byte(14); }
  size_t size() const { return bytes_.size(); }

  // Behind its end a message has zeros.
  uint8_t Byte(size_t at) const { return at < bytes_.size() ? bytes_[at] : 0; }
  uint16_t Number16(size_t at) const { return Byte(at) | Byte(at + 1) << 8; }
  uint32_t Number(size_t at) const { return Number16(at) | uint32_t{Number16(at + 2)} << 16; }
  RandomId Id(size_t at) const { return {Number(at), Number(at + 4)}; }
  // 2 u16 port, 4 IPv4 address, both big-endian. Port 0: there is none.
  sockaddr_in Address(size_t at) const;
  // Up to the first NUL, if there is one.
  std::string Text(size_t at, size_t length) const;
  std::span<const uint8_t> From(size_t at) const;

  // The session that it is about, if it names one. Messages of older peers have a short id.
  std::optional<RandomId> SessionId() const;

  // What is set must lie inside.
  void SetByte(size_t at, uint8_t number) { bytes_.at(at) = static_cast<char>(number); }
  void Set16(size_t at, uint16_t number);
  void Set(size_t at, uint32_t number);
  void Set(size_t at, const RandomId& id);
  void Set(size_t at, const sockaddr_in& address);
  void Set(size_t at, std::span<const sockaddr_in> addresses);
  void Set(size_t at, std::string_view text) { bytes_.replace(at, text.size(), text); }

  // As it goes onto the wire.
  std::string Scrambled() const;

  // How much of a message is scrambled that has only its start scrambled.
  static constexpr size_t kScrambledStart = 64;

 private:
  explicit Message(std::string bytes) : bytes_(std::move(bytes)) {}

  std::string bytes_;
};

}  // namespace uidl
