// The datagrams of RUX, a reliable transport over UDP, in its two versions.
//
//    0  u16  the receiver's number of the stream; 0 when the sender doesn't know it yet
//    2  u16  sequence: each transmission of data and each notify has its own; an ack tells the
//            latest that has come
//    4  u16  index: of data, its place in the channel; of an ack, the place that comes next; of
//            a connect, its step; a tick's number
//    6  u16  flags, little-endian: type, channel and others, which the versions place differently
//    8  u16  Internet checksum of these ten bytes
//   10       payload
//       u32  the relay's key, if the flags say so
//
// Numbers are big-endian where nothing else is said. A connect's payload:
//
//   10       IPv4 address in BSD layout (16 bytes): the dialled one, or in an answer the asker's
//   26  u16  the sender's number of the stream; little-endian in an answer
//   28  u16  0
//   30  u32  the dialling end's clock: told in step 3, comes back in step 4
//   34  u32  the dialled end's clock: told in step 2, comes back in step 3
//   38  u8   bit 0: step 2 or 4; from bit 2 on: the sender's state
//   39  u32  the dialling end's key of the stream
//   43  u8   1: the stream is one of several that carry a multi-card stream
//   44  u16  link type, and 46 u16 link index: the application's
#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace rux {

enum class Version { kOne = 1, kTwo = 2 };

constexpr size_t kHeadSize = 10;

struct Packet {
  // kForeign has a valid head but is no packet of a stream: it introduces clients to each other.
  enum Type { kForeign, kTick, kTickReply, kConnect, kAck, kClose, kNotify, kData, kRegister };

  Type type;
  uint16_t stream = 0;
  uint16_t sequence = 0;
  uint16_t index = 0;
  uint8_t channel = 0;
  bool asksForAck = false;   // an ack of version 2: answers a notify
  bool isShort = false;      // an ack that lists nothing
  bool isIdle = false;       // an ack of version 2: nothing has come since the last one
  bool isForRelay = false;   // read only: with a key, packets are always written so
  bool isForwarded = false;  // read only: comes from a relay
  std::optional<uint32_t> relayKey = {};
  std::string_view payload = {};
};

std::string WritePacket(const Packet& packet, Version version);
// The same for many in a row, which needn't each have a string of their own.
void WritePacket(const Packet& packet, Version version, std::string& datagram);
// Makes of a datagram that has reached a relay what the relay passes on.
void MarkForwarded(std::string& datagram, Version version);
// Whether a datagram is one of the kit's at all.
bool HasValidHead(std::string_view datagram);
// Nothing for what no end can use.
std::optional<Packet> ReadPacket(std::string_view datagram, Version version);

struct Hello {
  sockaddr_in address{};
  uint16_t stream = 0;
  uint32_t diallingClock = 0;
  uint32_t dialledClock = 0;
  uint8_t state = 0;
  uint32_t key = 0;
  bool isMultiCard = false;
  uint16_t linkType = 0;
  uint16_t linkIndex = 0;
};

std::string WriteHello(const Hello& hello, uint16_t step, bool isAnswer);
std::optional<Hello> ReadHello(const Packet& packet);

// How far a is ahead of b; both run over their end.
inline int Ahead(uint16_t a, uint16_t b) {
  return static_cast<int16_t>(a - b);
}

}  // namespace rux
