#include "base/nat_type.h"

#include <charconv>
#include <optional>

#include "base/bytes.h"
#include "base/log.h"
#include "base/udp.h"

namespace base {
namespace {

// The layout of STUN messages, by byte offset. Numbers are big-endian.
//
//   Message:    0 u16 type, 2 u16 total size of the attributes, 4 id (16 bytes, the same in request
//               and response), 20 attributes
//   Attribute:  0 u16 type, 2 u16 size of the value, 4 value
//   Attribute with an address:  5 u8 1 for IPv4, 6 u16 port, 8 u32 IPv4 address
constexpr uint16_t kAnswer = 0x0101;
constexpr uint16_t kMappedAddress = 1;
constexpr uint16_t kOtherAddress = 5;
// Asks the server to send its response from another port, or from another address and port.
enum Change { kNothing = 0, kPort = 2, kAddressAndPort = 6 };

struct Answer {
  sockaddr_in mapped{};  // this machine's public address, from which the server got the request
  sockaddr_in other{};   // the server's second address
};

uint16_t ReadBig16(std::string_view bytes, size_t at) {
  return static_cast<uint8_t>(bytes[at]) << 8 | static_cast<uint8_t>(bytes[at + 1]);
}

std::optional<Answer> ReadAnswer(std::string_view message, std::string_view id) {
  if (message.size() < 20 || ReadBig16(message, 0) != kAnswer || message.substr(4, 16) != id) {
    return std::nullopt;
  }
  Answer answer;
  for (message.remove_prefix(20); message.size() >= 4;) {
    const size_t length = ReadBig16(message, 2);
    if (length > message.size() - 4) break;
    if (length == 8 && message[5] == 1) {
      sockaddr_in address{};
      address.sin_family = AF_INET;
      address.sin_port = htons(ReadBig16(message, 6));
      address.sin_addr.s_addr = htonl(ReadBig32(AsBytes(message).data() + 8));
      if (ReadBig16(message, 0) == kMappedAddress) answer.mapped = address;
      if (ReadBig16(message, 0) == kOtherAddress) answer.other = address;
    }
    message.remove_prefix(4 + length);
  }
  return answer;
}

// Repeats a request until the server responds. Returns nullopt if no response arrives. When the
// server was asked to respond from another address, responses from its usual address are ignored:
// they show only that the server doesn't support this, and nothing about the router.
std::optional<Answer> Ask(UdpSocket& socket, const sockaddr_in& server, Change change) {
  std::string id;
  for (int i = 0; i < 4; ++i) AppendBig32(id, RandomNumber());
  std::string question;
  AppendBig32(question, 0x0001'0008);
  question += id;
  AppendBig32(question, 0x0003'0004);
  AppendBig32(question, change);
  for (const int wait : {100, 200, 400, 800}) {
    socket.Send(question, server);
    const auto deadline = Clock::now() + milliseconds(wait);
    while (const auto datagram = socket.Receive(deadline)) {
      if (change != kNothing && IsSame(datagram->from, server)) continue;
      if (const auto answer = ReadAnswer(datagram->data, id)) return answer;
    }
  }
  return std::nullopt;
}

std::optional<sockaddr_in> ParseServer(const std::string& text) {
  const size_t colon = text.find(':');
  int port = 3478;
  if (colon != text.npos) {
    port = 0;
    std::from_chars(text.data() + colon + 1, text.data() + text.size(), port);
  }
  if (port < 1024 || port > 65534) return std::nullopt;
  return ResolveIpv4(text.substr(0, colon), static_cast<uint16_t>(port));
}

}  // namespace

int GetNatType(const std::string& text) {
  const auto server = ParseServer(text);
  if (!server) {
    deviceLog(kLogResult, "%s is not a valid host_ name", text.c_str());
    return kNatUnknown;
  }
  UdpSocket socket;
  const auto first = Ask(socket, *server, kNothing);
  if (!first) return kNatUnknown;
  const bool isOpen = Ask(socket, *server, kAddressAndPort).has_value();
  if (isOpen) return kNatFullCone;
  sockaddr_in local = LocalAddress(*server);
  local.sin_port = htons(socket.port());
  // This machine has a public address, so there is no router, but a firewall blocks datagrams.
  if (IsSame(first->mapped, local)) return kNatUnknown;

  const auto second = Ask(socket, first->other, kNothing);
  if (!second) return kNatUnknown;
  if (!IsSame(second->mapped, first->mapped)) return kNatSymmetric;
  return Ask(socket, *server, kPort) ? kNatRestricted : kNatPortRestricted;
}

const char* GetNatTypeStr(int type) {
  switch (type) {
    case kNatFullCone:
      return "FC";
    case kNatRestricted:
      return "IR";
    case kNatPortRestricted:
      return "PR";
    case kNatSymmetric:
      return "SYM";
  }
  return "BLOCKED_OR_NOSERVER";
}

}  // namespace base
