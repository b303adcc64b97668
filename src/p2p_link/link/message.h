// What links and their servers say to each other. Every message begins with 32 bytes:
//
//    0  u32  AB BC CD DE; FF FF FF FF in a bare datagram
//    4  u32  the command
//    8  u32  the version, 0x01000000
//   12  u32  a value: the link's ticket, or the sender's clock in seconds
//   16  u32  the link's session
//   20  u32  0
//   24  i32  how the sender's side of the matter stands: 0, or an error
//   28  u32  the payload's length
//
// The payload follows. Numbers are little-endian, texts fill up their fields with zeros.
#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace p2p_link {

enum class Command : uint32_t {
  // A device makes itself known to the server; the answers follow the requests.
  kNonceRequest = 0,
  kNonce = 1,
  kSessionRequest = 2,
  kSession = 3,
  kDeviceLogin = 4,
  kDeviceLoggedIn = 5,

  kHoleRequest = 6,    // client to server
  kHoleAsked = 7,      // server to device: a client wants to punch
  kHoleAccepted = 8,   // device to server
  kHoleStart = 9,      // server to device: the client punches
  kHoleReady = 10,     // server to client: the device punches
  kHolePunch = 11,     // between client and device, as a bare datagram
  kRelayRequest = 12,  // client to server
  kRelayOffer = 14,    // server to device
  kRelayTaken = 15,    // device to server
  kRelayReady = 16,    // server to client
  kPing = 17,
  kPong = 18,
  kData = 19,
  kOpen = 20,
  kOpened = 21,
  kClose = 22,
  kDeviceRelayLogin = 34,  // device to relay
  kDeviceRelayAnswer = 35,
  kRelayLogin = 36,  // client to relay
  kRelayLoginAnswer = 37,
  kKnownRelayRequest = 42,  // client to server
  kUrgentData = 43,
  kUnreadable = 0xFFFFFFFF,  // stands for a message that has no such head
};

struct Packet {
  static constexpr size_t kHeadSize = 32;

  Command command{};
  uint32_t value = 0;
  uint32_t session = 0;
  int32_t code = 0;
  bool isBare = false;  // a datagram outside any connection: anybody may have sent it
  std::span<const uint8_t> payload;
};

std::string MakePacket(const Packet& packet);
// Only the head, which says that the payload has this size.
void WriteHead(const Packet& packet, size_t payloadSize, uint8_t* to);

// The payload is what follows the head, whatever length that announces.
Packet ReadPacket(std::span<const uint8_t> message, bool isBare);

// One without such a head, and one whose link isn't there: once a second at most, since anybody can
// send them.
void LogUnreadable(std::span<const uint8_t> message);
void LogObsolete(const Packet& packet, const sockaddr_in& from, bool isTcp);
// One that is sent, or comes from there, over the connection with that key; 0: without any.
// Goodbyes that are sent count among the results, too.
void LogPacket(const Packet& packet, uint32_t key, size_t payloadSize,
               const sockaddr_in* from = nullptr);

// A text in a field of its own.
std::string TextField(std::string_view text, size_t size);

// Addresses within payloads: u32 IPv4 address, 16 bytes zero, u32 port.
constexpr size_t kAddressSize = 24;
std::string AddressField(const sockaddr_in& address);
sockaddr_in ReadAddress(const uint8_t* field);

}  // namespace p2p_link
