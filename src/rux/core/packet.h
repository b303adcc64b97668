// The packets of RUX, a protocol that transmits data reliably over UDP, in its two versions. Each
// datagram is one packet:
//
//    0  u16  the number that the receiver has given the stream; 0 if the sender doesn't know it yet
//    2  u16  transmission number: counts the data packets and ack requests that are sent, including
//            retransmissions; an ack contains the latest transmission number that has arrived
//    4  u16  index: in a data packet, its position in the channel; in an ack, the next expected
//            position; in a connect packet, the handshake step (1 to 4); in a keep-alive, a counter
//    6  u16  flags, little-endian: packet type, channel and others. Each version has its own layout
//    8  u16  Internet checksum of these ten bytes
//   10       payload
//       u32  relay key, at the end of the datagram; only present if a flag is set
//
// Numbers are big-endian unless stated otherwise.
//
// The initiator is the side that opens a stream, and the responder is the side that accepts it. To
// connect, they exchange packets whose payload is a HandshakeMessage:
//
//   10       the receiver's IPv4 address as the sender knows it, a BSD sockaddr_in of 16 bytes
//   26  u16  the number that the sender has given the stream; little-endian in steps 2 to 4, but
//            big-endian when step 3 is repeated
//   28  u16  0
//   30  u32  the initiator's clock: sent in step 3, returned in step 4
//   34  u32  the responder's clock: sent in step 2, returned in step 3
//   38  u8   bit 0: 1 in steps 2 and 4; bits 2 to 7: the initiator's Connection::State
//   39  u32  the number that the initiator has given this attempt to connect
//   43  u8   1 if the stream is a member of a multi-card stream, which uses several network cards
//   44  u16  link type, a number that the application has chosen
//   46  u16  link index, another number that the application has chosen
#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace rux {

enum class Version { kOne = 1, kTwo = 2 };

constexpr size_t kHeaderSize = 10;

struct Packet {
  // kP2pMessage packets don't belong to a stream. Clients and brokers send them for hole punching.
  enum Type {
    kP2pMessage,
    kKeepAlive,
    kKeepAliveReply,
    kConnect,
    kAck,
    kClose,
    kAckRequest,
    kData,
    kRegisterAtRelay
  };

  Type type;
  uint16_t streamId = 0;
  uint16_t transmissionNumber = 0;
  uint16_t index = 0;
  uint8_t channel = 0;
  // In a data packet, true if the receiver must acknowledge the packet immediately. In an ack of
  // version 2, true if the ack answers a kAckRequest packet.
  bool requestsAck = false;
  bool isShortAck = false;  // the ack lists no packets that arrived out of order
  bool isIdleAck = false;   // version 2: no data has arrived since the previous ack
  // DecodePacket sets isForRelay and isForwarded. EncodePacket ignores them: it marks every packet
  // that has a relay key as "for a relay".
  bool isForRelay = false;
  bool isForwarded = false;  // the packet was forwarded by a relay
  std::optional<uint32_t> relayKey = {};
  std::string_view payload = {};
};

std::string EncodePacket(const Packet& packet, Version version);
// Replaces the content of "datagram" with the encoded packet, and reuses the string's memory.
void EncodePacket(const Packet& packet, Version version, std::string& datagram);
// Changes the flags of a datagram from "for a relay" to "forwarded by a relay".
void MarkAsForwarded(std::string& datagram, Version version);
// Returns whether a datagram begins with a valid header of this protocol.
bool HasValidHeader(std::string_view datagram);
// Returns nullopt if the datagram isn't a valid packet.
std::optional<Packet> DecodePacket(std::string_view datagram, Version version);

// The payload of a connect packet. The two sides of a new stream exchange such packets to connect.
struct HandshakeMessage {
  sockaddr_in address{};
  uint16_t streamId = 0;
  uint32_t initiatorClock = 0;
  uint32_t responderClock = 0;
  uint8_t state = 0;
  uint32_t attemptId = 0;
  bool isMultiCard = false;
  uint16_t linkType = 0;
  uint16_t linkIndex = 0;
};

std::string EncodeHandshakeMessage(const HandshakeMessage& message, uint16_t step, bool isAnswer);
std::optional<HandshakeMessage> DecodeHandshakeMessage(const Packet& packet);

// Returns a - b for two packet numbers. After 65535, packet numbers start again from 0, so the
// result for 1 and 65535 is 2.
inline int SubtractPacketNumbers(uint16_t a, uint16_t b) {
  return static_cast<int16_t>(a - b);
}

}  // namespace rux
