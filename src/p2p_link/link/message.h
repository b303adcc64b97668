// The packets that clients, devices and servers send to each other. Every packet begins with a
// header of 32 bytes:
//
//    0  u32  magic: AB BC CD DE, or FF FF FF FF in a datagram outside any connection
//    4  u32  command
//    8  u32  version: 0x01000000
//   12  u32  value: the link's keep-alive ticket, or the sender's clock in seconds
//   16  u32  session id of the link
//   20  u32  always 0
//   24  i32  status of the sender: 0, or an error code
//   28  u32  size of the payload
//
// The payload follows the header. Numbers are little-endian. Strings are padded with zeros to the
// size of their fields.
#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace p2p_link {

enum class Command : uint32_t {
  // With these messages, a device logs in to the P2P server. Each request is followed by its
  // answer.
  kNonceRequest = 0,
  kNonce = 1,
  kSessionRequest = 2,
  kSession = 3,
  kDeviceLogin = 4,
  kDeviceLoggedIn = 5,

  kHoleRequest = 6,    // client to P2P server: asks for hole punching
  kHoleOffer = 7,      // P2P server to device: a client wants to punch a hole
  kHoleAccepted = 8,   // device to P2P server: the device's addresses
  kHoleStart = 9,      // P2P server to device: start punching
  kHoleReady = 10,     // P2P server to client: start punching
  kHolePunch = 11,     // punch message between client and device
  kRelayRequest = 12,  // client to P2P server: asks for a relay
  kRelayOffer = 14,    // P2P server to device: a client wants to use a relay
  kRelayAnswer = 15,   // device to P2P server: whether the device has joined the relay
  kRelayReady = 16,    // P2P server to client: the relay to use
  kPing = 17,
  kPong = 18,
  kData = 19,
  kOpen = 20,
  kOpened = 21,
  kClose = 22,
  kDeviceRelayLogin = 34,  // device to relay
  kDeviceRelayLoginAnswer = 35,
  kRelayLogin = 36,  // client to relay
  kRelayLoginAnswer = 37,
  kChosenRelayRequest = 42,  // client to P2P server: asks for the relay with this address
  kUrgentData = 43,
  kUnreadable = 0xFFFFFFFF,  // marks a message without a valid header
};

struct Packet {
  static constexpr size_t kHeaderSize = 32;

  Command command{};
  uint32_t value = 0;
  uint32_t session = 0;
  int32_t code = 0;
  bool isConnectionless = false;  // a datagram outside any connection, which any host can send
  std::span<const uint8_t> payload;
};

std::string EncodePacket(const Packet& packet);
// Writes only the packet's header into the buffer. The header announces a payload of payloadSize
// bytes.
void WritePacketHeader(const Packet& packet, size_t payloadSize, uint8_t* buffer);

// Reads the header. All bytes after the header become the payload, even if the header announces
// another size. If the header isn't valid, returns the command kUnreadable.
Packet DecodePacket(std::span<const uint8_t> message, bool isConnectionless);

// Logs a message without a valid header. Any host can send such messages, so at most one per second
// is logged.
void LogUnreadableMessage(std::span<const uint8_t> message);
// Logs a packet whose link doesn't exist or is already closed. At most one such packet per second
// is logged.
void LogPacketOfUnknownLink(const Packet& packet, const sockaddr_in& from, bool isTcp);
// Logs a packet that was received from the address "from" or, if "from" is null, a packet that is
// being sent. connectionKey is 0 if the packet is sent outside any connection.
void LogPacket(const Packet& packet, uint32_t connectionKey, size_t payloadSize,
               const sockaddr_in* from = nullptr);

// Returns the text with exactly this size. A shorter text gets zeros at the end, and a longer text
// is cut off.
std::string PadTextWithZeros(std::string_view text, size_t size);

// In payloads, an address is a field with the IPv4 address (u32), 16 zero bytes and the port (u32).
constexpr size_t kAddressSize = 24;
std::string EncodeAddress(const sockaddr_in& address);
sockaddr_in DecodeAddress(const uint8_t* field);

}  // namespace p2p_link
