#include "base/nat_type.h"

#include <charconv>
#include <optional>

#include "base/bytes.h"
#include "base/log.h"
#include "base/udp.h"

namespace base {
namespace {

// The layout of STUN messages. The numbers on the left are byte offsets. Numbers in messages are
// big-endian. A message consists of these fields:
//
//    0  u16  type
//    2  u16  total size of the attributes
//    4       id, 16 bytes, the same in request and response
//   20       attributes
//
// An attribute consists of these fields. The last three are only in attributes with an address:
//
//    0  u16  type
//    2  u16  size of the rest of the attribute
//    5  u8   1 for IPv4
//    6  u16  port
//    8  u32  IPv4 address
constexpr uint16_t kBindingResponse = 0x0101;
constexpr uint16_t kMappedAddress = 1;
constexpr uint16_t kAlternateServerAddress = 5;
// Tells the STUN server from which of its two addresses and two ports it must respond. kNothing
// stands for the address and the port that have received the request.
enum Change { kNothing = 0, kPort = 2, kAddressAndPort = 6 };

struct StunResponse {
  sockaddr_in publicAddress{};    // this machine's address, as the server sees it
  sockaddr_in alternateServer{};  // the server's second address, with its second port
};

uint16_t ReadBig16(std::string_view bytes, size_t at) {
  return static_cast<uint8_t>(bytes[at]) << 8 | static_cast<uint8_t>(bytes[at + 1]);
}

std::optional<StunResponse> ReadResponse(std::string_view message, std::string_view id) {
  if (message.size() < 20 || ReadBig16(message, 0) != kBindingResponse ||
      message.substr(4, 16) != id) {
    return std::nullopt;
  }
  StunResponse response;
  for (message.remove_prefix(20); message.size() >= 4;) {
    const size_t length = ReadBig16(message, 2);
    if (length > message.size() - 4) break;
    if (length == 8 && message[5] == 1) {
      sockaddr_in address{};
      address.sin_family = AF_INET;
      address.sin_port = htons(ReadBig16(message, 6));
      address.sin_addr.s_addr = htonl(ReadBigEndian32(AsBytes(message).data() + 8));
      if (ReadBig16(message, 0) == kMappedAddress) response.publicAddress = address;
      if (ReadBig16(message, 0) == kAlternateServerAddress) response.alternateServer = address;
    }
    message.remove_prefix(4 + length);
  }
  return response;
}

// Sends a request up to four times. Returns the server's response, or nullopt if none arrives. Some
// servers always respond from the same address and port, even if the request asks for another.
// These responses are ignored.
std::optional<StunResponse> QueryServer(UdpSocket& socket, const sockaddr_in& server,
                                        Change change) {
  std::string id;
  for (int i = 0; i < 4; ++i) AppendBigEndian32(id, RandomNumber());
  std::string request;
  AppendBigEndian32(request, 0x0001'0008);
  request += id;
  AppendBigEndian32(request, 0x0003'0004);
  AppendBigEndian32(request, change);
  for (const int timeout : {100, 200, 400, 800}) {
    socket.Send(request, server);
    const auto deadline = Clock::now() + milliseconds(timeout);
    while (const auto datagram = socket.Receive(deadline)) {
      if (change != kNothing && IsSameAddress(datagram->from, server)) continue;
      if (const auto response = ReadResponse(datagram->data, id)) return response;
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

int GetNatType(const std::string& stunServer) {
  const auto server = ParseServer(stunServer);
  if (!server) {
    deviceLog(kLogResult, "%s is not a valid host_ name", stunServer.c_str());
    return kNatUnknown;
  }
  UdpSocket socket;
  const auto first = QueryServer(socket, *server, kNothing);
  if (!first) return kNatUnknown;
  const bool isOpen = QueryServer(socket, *server, kAddressAndPort).has_value();
  if (isOpen) return kNatFullCone;
  sockaddr_in local = FindLocalAddressFor(*server);
  local.sin_port = htons(socket.port());
  // There is no router, but the response from the server's second address hasn't arrived. A
  // firewall must have blocked it.
  if (IsSameAddress(first->publicAddress, local)) return kNatUnknown;

  const auto second = QueryServer(socket, first->alternateServer, kNothing);
  if (!second) return kNatUnknown;
  if (!IsSameAddress(second->publicAddress, first->publicAddress)) return kNatSymmetric;
  return QueryServer(socket, *server, kPort) ? kNatRestricted : kNatPortRestricted;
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
