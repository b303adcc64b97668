// The messages of reliable streams. All numbers are little-endian.
//
//    0  u32  magic number
//    4  u8   type
//    5  u8   version
//    6  u16  length of the data
//    8  u64  sequence number
//   16  u8   zero
//   17  u8   stream number: in RDT_MSG_HEARTBIT the sender's, in all other messages the receiver's
//   18  u16  zero
//   20       data
//
// Each side gives its end of a stream a number. Late messages of an earlier stream on the same
// channel are recognised by their different number.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace uidl::rdt {

enum MsgType : uint8_t {
  RDT_MSG_HEARTBIT = 0x01,
  RDT_MSG_DATA = 0x02,
  RDT_MSG_FIN = 0x03,
  RDT_MSG_QUIT = 0x04,
  RDT_MSG_URGENT_DATA = 0x10,
  RDT_MSG_ABORT = 0x20,
  RDT_MSG_HEARTBIT_ACK = 0x41,
  RDT_MSG_DATA_ACK = 0x42,
  RDT_MSG_FIN_ACK = 0x43,
  RDT_MSG_DATA_SACK2 = 0x45,  // acknowledges a range of packets after a missing packet
  RDT_MSG_DATA_ACK2 = 0x46,   // acknowledges all packets up to the message's sequence number
  RDT_MSG_URGENT_DATA_ACK = 0x50,
  RDT_MSG_ABORT_ACK = 0x60,
  RDT_MSG_CREATE_EXIT = 0x70,
};

constexpr size_t kMaxDataSize = 1280;

// The number of a packet as it is sent in messages. The first packet has the number 0. After
// 0xF0000000, the low 32 bits start at 0 again, and the high 32 bits are increased by 1.
using Sequence = uint64_t;
constexpr uint64_t kLowWordCount = 0xF0000001;
// These functions convert between sequence numbers and packet numbers. Packet numbers are counted
// without gaps: 0, 1, 2 and so on.
constexpr Sequence ToSequenceNumber(uint64_t packetNumber) {
  return packetNumber / kLowWordCount << 32 | packetNumber % kLowWordCount;
}
constexpr uint64_t ToPacketNumber(Sequence sequence) {
  return (sequence >> 32) * kLowWordCount + static_cast<uint32_t>(sequence);
}

struct Range {
  Sequence first;
  Sequence last;
};

struct Message {
  MsgType type;
  uint8_t version;
  uint8_t streamNumber;
  Sequence sequence;
  std::span<const uint8_t> data;
};

// Returns nullopt if the bytes aren't a complete message of a reliable stream.
std::optional<Message> ReadMessage(std::span<const uint8_t> bytes);
std::vector<Range> ReadAcknowledgedRanges(const Message& message);

std::string MakeMessage(MsgType type, uint8_t streamNumber, Sequence sequence = 0,
                        std::string_view data = {});
std::string MakeRangeAcknowledgement(uint8_t streamNumber, Sequence lastInOrder,
                                     const Range& range);

}  // namespace uidl::rdt
