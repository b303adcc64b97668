#include "p2p_link/device_messages.h"

#include <algorithm>
#include <bit>

#include "base/bytes.h"

// The messages consist of these fields. The number before a field is its offset in bytes. Unless
// stated otherwise, fields are unsigned 32-bit numbers in little-endian order.
//
// Request or reply:
//    0  "KNLV"
//    4  version
//    8  request id
//   12  command
//   16  status
//   20  size of the payload
//   24  payload; for some commands, more data follows after the payload
//
// Frame:
//    0  "MARF"
//    4  version
//    8  kind: live, recorded or voice
//   12  size of the data
//   16  time in milliseconds (64 bits)
//   24  type
//   28  channel
//   32  codec, as a string
//   40  sample rate of the sound
//   44  width of the picture, or sample width of the sound
//   48  height of the picture, or number of sound channels
//   52  compression ratio (float), only for voice
//   64  data
// In recorded frames, the fields from the codec to the number of channels begin 8 bytes later.
//
// Numbered frame:
//    0  "NARF"
//    4  sequence number
//   40  a frame as described above
namespace p2p_link {
namespace {

constexpr uint32_t kMessageMagic = 0x564C4E4B;
constexpr uint32_t kFrameMagic = 0x4652414D;
constexpr uint32_t kNumberedFrameMagic = 0x4652414E;
constexpr uint32_t kVersion = 1;

constexpr size_t kMessageHeaderSize = 24;
constexpr size_t kFrameHeaderSize = 64;
constexpr size_t kNumberHeaderSize = 40;

uint32_t NumberAt(Bytes bytes, size_t offset) {
  return offset + 4 <= bytes.size() ? base::ReadLittleEndian32(&bytes[offset]) : 0;
}

std::string ReadTextUntilNul(Bytes bytes) {
  return {bytes.begin(), std::ranges::find(bytes, 0)};
}

bool IsNumbered(Bytes message) {
  return NumberAt(message, 0) == kNumberedFrameMagic;
}

}  // namespace

uint32_t Reply::ReadPayloadNumber(size_t offset) const {
  return NumberAt(payload, offset);
}

std::string Reply::ReadPayloadText(size_t offset) const {
  return ReadTextUntilNul(payload.subspan(std::min(offset, payload.size())));
}

bool IsReply(Bytes message) {
  return NumberAt(message, 0) == kMessageMagic;
}

// Some replies have additional data after the payload. The payload then contains the size of this
// data. If the device reports an error, there is no additional data, and the size is ignored. Vcon
// data is an exception: devices also send it without a request, so its status has no meaning, and
// its size is always used.
size_t GetReplySize(Bytes message) {
  const size_t payloadSize = NumberAt(message, 20);
  const size_t size = kMessageHeaderSize + payloadSize;
  const Bytes payload = message.subspan(std::min(kMessageHeaderSize, message.size()));
  // Read the data's size only from this payload. If the payload is shorter than usual, the bytes
  // after it can belong to the next message.
  const Bytes availablePayload = payload.first(std::min(payloadSize, payload.size()));
  const uint32_t request = NumberAt(message, 12) - 1;
  if (request == kVconData) return size + NumberAt(availablePayload, 36);
  if (NumberAt(message, 16) != 0) return size;
  if (request == kRecordings) return size + kRecordSize * NumberAt(availablePayload, 44);
  if (request == kLongSetup) return size + NumberAt(availablePayload, 32);
  return size;
}

std::optional<Reply> ReadReply(Bytes message) {
  if (!IsReply(message) || message.size() < kMessageHeaderSize) return std::nullopt;
  const size_t size = NumberAt(message, 20);
  const Bytes payload = message.subspan(kMessageHeaderSize);
  if (payload.size() < size) return std::nullopt;
  return Reply{.id = NumberAt(message, 8),
               .command = NumberAt(message, 12),
               .status = static_cast<int32_t>(NumberAt(message, 16)),
               .payload = payload.first(size),
               .data = payload.subspan(size)};
}

size_t GetFrameSize(Bytes message) {
  const size_t start = IsNumbered(message) ? kNumberHeaderSize : 0;
  const bool isFrame = start != 0 || NumberAt(message, 0) == kFrameMagic;
  constexpr size_t kSizeOffset = 12;
  if (!isFrame || message.size() < start + kSizeOffset + 4) return 0;
  return start + kFrameHeaderSize + NumberAt(message, start + kSizeOffset);
}

std::optional<Frame> ReadFrame(Bytes message) {
  const size_t size = GetFrameSize(message);
  if (size == 0 || message.size() < size) return std::nullopt;
  std::optional<uint32_t> number;
  if (IsNumbered(message)) number = NumberAt(message, 4);
  const Bytes frame = message.subspan(number ? kNumberHeaderSize : 0);

  Frame read{{.data = message.first(size).subspan(size - NumberAt(frame, 12)),
              .type = NumberAt(frame, 24),
              .timeMs = base::ReadLittleEndian64(&frame[16]),
              .channel = static_cast<int>(NumberAt(frame, 28))}};
  read.kind = NumberAt(frame, 8);
  read.sequenceNumber = number;
  // Live frames with information about the device have no format fields.
  if (read.kind == kLive && read.type == kDeviceInformation) return read;
  const Bytes format = frame.subspan(read.kind == kRecorded ? 40 : 32);
  read.codec = ReadTextUntilNul(format.first(kLongestCodecName));
  if (read.IsVideo()) {
    read.width = NumberAt(format, 12);
    read.height = NumberAt(format, 16);
  } else {
    read.sampleRate = NumberAt(format, 8);
    read.sampleWidth = NumberAt(format, 12);
    read.channels = NumberAt(format, 16);
  }
  return read;
}

std::string PackNumbers(std::initializer_list<uint32_t> numbers) {
  std::string bytes;
  for (const uint32_t word : numbers) base::AppendLittleEndian32(bytes, word);
  return bytes;
}

std::string PadText(std::string_view text, size_t size) {
  std::string field(text.substr(0, size));
  field.resize(size);
  return field;
}

std::string MakeRequest(Request kind, uint32_t id, std::string_view payload,
                        std::string_view data) {
  constexpr uint32_t kNoStatus = 0;
  std::string request = PackNumbers(
      {kMessageMagic, kVersion, id, kind, kNoStatus, static_cast<uint32_t>(payload.size())});
  request += payload;
  request += data;
  return request;
}

std::string MakeVoiceFrame(const base::DeviceFrame& voice) {
  const auto size = static_cast<uint32_t>(voice.data.size());
  const auto low = static_cast<uint32_t>(voice.timeMs);
  const auto high = static_cast<uint32_t>(voice.timeMs >> 32);
  constexpr uint32_t kChannel = 0;
  std::string frame =
      PackNumbers({kFrameMagic, kVersion, kVoice, size, low, high, kSound, kChannel});
  frame += PadText(voice.codec, kLongestCodecName + 1);
  frame += PackNumbers({voice.sampleRate, voice.sampleWidth, voice.channels,
                        std::bit_cast<uint32_t>(voice.compressionRatio)});
  frame.resize(kFrameHeaderSize);
  frame.append(voice.data.begin(), voice.data.end());
  return frame;
}

}  // namespace p2p_link
