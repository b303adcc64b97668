/*
 * Translates between the raw bytes of reliable stream messages and their parsed form, and keeps no
 * state between calls. ReadMessage checks and splits the header; for RDT_MSG_DATA_SACK2, its
 * result then goes to ReadAcknowledgedRanges. In the other direction, MakeRangeAcknowledgement
 * builds the data and lets MakeMessage put the header in front.
 */
#include "uidl/rdt/rdt_message.h"

#include <algorithm>

#include "base/bytes.h"

namespace uidl::rdt {
namespace {

constexpr uint32_t kMagic = 0xF1C2975A;
constexpr size_t kHeaderSize = 20;
constexpr char kVersion = 5;

// The data of RDT_MSG_DATA_SACK2:
//
//    0  u32  zero
//    4  u32  number of ranges
//    8       4 ranges: u64 first and u64 last sequence number of each; unused ranges are zero
constexpr size_t kRangesAt = 8;
constexpr size_t kRangeSize = 16;
constexpr size_t kMaxRanges = 4;

// Writes the low half first, so that ReadLittleEndian64 gets the same number back.
void AppendSequence(std::string& to, Sequence sequence) {
  base::AppendLittleEndian32(to, sequence);
  base::AppendLittleEndian32(to, sequence >> 32);
}

}  // namespace

std::optional<Message> ReadMessage(std::span<const uint8_t> bytes) {
  if (bytes.size() < kHeaderSize || base::ReadLittleEndian32(bytes.data()) != kMagic)
    return std::nullopt;
  const size_t length = bytes[6] | bytes[7] << 8;
  // The size check above keeps this subtraction from wrapping around. Bytes after the stated
  // length are ignored.
  if (length > std::min(bytes.size() - kHeaderSize, kMaxDataSize)) return std::nullopt;
  // The data is a view into `bytes`, which must outlive the message.
  return Message{static_cast<MsgType>(bytes[4]), bytes[5], bytes[17],
                 base::ReadLittleEndian64(&bytes[8]), bytes.subspan(kHeaderSize, length)};
}

std::vector<Range> ReadAcknowledgedRanges(const Message& message) {
  const auto data = message.data;
  if (data.size() < kRangesAt) return {};
  // The peer's count is only an upper limit: with 40 bytes of data, (40 - 8) / 16 = 2 ranges are
  // read, even if it says 4.
  const size_t count = std::min<size_t>(
      {base::ReadLittleEndian32(&data[4]), kMaxRanges, (data.size() - kRangesAt) / kRangeSize});
  std::vector<Range> ranges;
  for (size_t at = kRangesAt; ranges.size() < count; at += kRangeSize) {
    ranges.push_back(
        {base::ReadLittleEndian64(&data[at]), base::ReadLittleEndian64(&data[at + 8])});
  }
  return ranges;
}

std::string MakeMessage(MsgType type, uint8_t streamNumber, Sequence sequence,
                        std::string_view data) {
  std::string message;
  message.reserve(kHeaderSize + data.size());
  base::AppendLittleEndian32(message, kMagic);
  // The length is split into two bytes, low one first: 1280 becomes 0, 5.
  message += {static_cast<char>(type), kVersion, static_cast<char>(data.size()),
              static_cast<char>(data.size() >> 8)};
  AppendSequence(message, sequence);
  message += {0, static_cast<char>(streamNumber), 0, 0};
  return message.append(data);
}

std::string MakeRangeAcknowledgement(uint8_t streamNumber, Sequence lastInOrder,
                                     const Range& range) {
  std::string data;
  base::AppendLittleEndian32(data, 0);
  base::AppendLittleEndian32(data, 1);
  AppendSequence(data, range.first);
  AppendSequence(data, range.last);
  // Pads the 24 bytes written so far with zeros to 8 + 4 * 16 = 72.
  data.resize(kRangesAt + kMaxRanges * kRangeSize);
  return MakeMessage(RDT_MSG_DATA_SACK2, streamNumber, lastInOrder, data);
}

}  // namespace uidl::rdt
