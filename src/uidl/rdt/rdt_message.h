// The messages that make a channel reliable:
//
//    0  u32  magic                     8  u64  sequence number
//    4  u8   type                     16  u8   zero
//    5  u8   version                  17  u8   the receiver's number of the channel
//    6  u16  length behind the head   18  u16  zero
//
// Numbers are little-endian.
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
  RDT_MSG_DATA_SACK2 = 0x45,  // names a range that has come, behind a gap
  RDT_MSG_DATA_ACK2 = 0x46,   // everything up to its sequence number has come
  RDT_MSG_URGENT_DATA_ACK = 0x50,
  RDT_MSG_ABORT_ACK = 0x60,
  RDT_MSG_CREATE_EXIT = 0x70,
};

constexpr size_t kMostData = 1280;

// Goes from 0 up; its low word starts again after 0xF0000000.
using Sequence = uint64_t;
constexpr uint64_t kLowWords = 0xF0000001;
// Packets are counted without such a gap.
constexpr Sequence ToSequence(uint64_t number) {
  return number / kLowWords << 32 | number % kLowWords;
}
constexpr uint64_t ToNumber(Sequence sequence) {
  return (sequence >> 32) * kLowWords + static_cast<uint32_t>(sequence);
}

struct Range {
  Sequence first;
  Sequence last;
};

struct Message {
  MsgType type;
  uint8_t version;
  uint8_t channelNumber;
  Sequence sequence;
  std::span<const uint8_t> data;
};

// Nothing for what isn't one, or isn't whole.
std::optional<Message> Read(std::span<const uint8_t> bytes);
std::vector<Range> ReadRanges(const Message& message);

std::string Make(MsgType type, uint8_t channelNumber, Sequence sequence = 0,
                 std::string_view data = {});
std::string MakeRange(uint8_t channelNumber, Sequence last, const Range& range);

}  // namespace uidl::rdt
