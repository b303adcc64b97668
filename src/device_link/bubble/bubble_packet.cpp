#include "device_link/bubble/bubble_packet.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "base/bytes.h"
#include "base/clock.h"

namespace device_link::bubble {
namespace {

using base::AppendBigEndian32;
using base::AppendLittleEndian32;
using base::ReadBigEndian32;
using base::ReadLittleEndian32;

constexpr size_t kLengthFieldEnd = 5;  // a packet's length field counts the bytes from here on
constexpr size_t kHeaderSize = 10;

bool IsMagic(uint8_t byte) {
  return byte == kLive || byte == kReplay;
}

// Returns the text before the first NUL, or the whole field if there is no NUL.
std::string ReadText(std::span<const uint8_t> field) {
  return {field.begin(), std::find(field.begin(), field.end(), 0)};
}

}  // namespace

std::string MakePacket(Magic magic, PacketType type, std::string_view payload) {
  std::string packet(1, static_cast<char>(magic));
  AppendBigEndian32(packet, kHeaderSize - kLengthFieldEnd + payload.size());
  packet += static_cast<char>(type);
  AppendBigEndian32(packet, static_cast<uint32_t>(base::WallClockMs()));
  packet += payload;
  return packet;
}

std::string MakeMessagePacket(std::string_view message) {
  std::string payload;
  AppendBigEndian32(payload, message.size());
  payload += message;
  return MakePacket(kLive, kMessage, payload);
}

std::vector<uint32_t> MakeChannelsext(const std::vector<uint8_t>& channels) {
  std::vector<uint32_t> mask(1);
  for (const uint8_t channel : channels) {
    if (channel / 32u >= mask.size()) mask.resize(channel / 32u + 1);
    mask[channel / 32u] |= 1u << channel % 32;
  }
  return mask;
}

std::string MakePlaybackRequest(std::string_view protocolVersion, const RecordRange& range) {
  const bool isOld = protocolVersion == "1.0";
  if (!isOld && protocolVersion != "1.1") return {};
  std::vector<uint32_t> mask = MakeChannelsext(range.channels);
  mask.resize(isOld ? 1 : 4);
  std::string payload;
  for (const uint32_t word : mask) AppendLittleEndian32(payload, word);
  for (const int number : {range.type, range.start, range.end})
    AppendLittleEndian32(payload, number);
  if (!isOld) AppendLittleEndian32(payload, 0);
  return MakePacket(kReplay, isOld ? kReplayRequestVersion10 : kReplayRequestVersion11, payload);
}

std::span<uint8_t> PacketReader::GetReceiveBuffer() {
  DropBytes(std::exchange(returnedSize_, 0));
  const size_t packet = GetFirstPacketSize();
  if (packet > kLengthFieldEnd + kMaxIncomingMessageSize) return {};
  // Leave no space for a second complete packet, because AddReceivedBytes returns only one packet.
  // Only the beginning of the second packet's header fits.
  const size_t end = packet + kHeaderSize - 1;
  if (buffer_.size() < end) buffer_.resize(std::bit_ceil(end));
  return {buffer_.data() + bufferedSize_, end - bufferedSize_};
}

std::optional<Packet> PacketReader::AddReceivedBytes(size_t count) {
  bufferedSize_ += count;
  DropBytes(0);
  size_t size = GetFirstPacketSize();
  // Skip packets that are too short to contain a type and a clock.
  while (size > 0 && size < kHeaderSize && size <= bufferedSize_) {
    DropBytes(size);
    size = GetFirstPacketSize();
  }
  if (size == 0 || size > bufferedSize_) return std::nullopt;
  returnedSize_ = size;
  return Packet{.type = buffer_[kLengthFieldEnd],
                .clock = ReadBigEndian32(&buffer_[kLengthFieldEnd + 1]),
                .payload = std::span(buffer_).subspan(kHeaderSize, size - kHeaderSize)};
}

std::optional<Packet> PacketReader::ReadPacket(std::span<const uint8_t>& bytes) {
  std::span<uint8_t> buffer;
  while ((buffer = GetReceiveBuffer()).empty()) DropBytes(kLengthFieldEnd);
  const size_t count = std::min(buffer.size(), bytes.size());
  std::copy_n(bytes.begin(), count, buffer.begin());
  bytes = bytes.subspan(count);
  return AddReceivedBytes(count);
}

// Returns the size of the first packet in the buffer, or 0 until its length has been received.
size_t PacketReader::GetFirstPacketSize() const {
  return bufferedSize_ < kLengthFieldEnd ? 0 : kLengthFieldEnd + ReadBigEndian32(&buffer_[1]);
}

// Removes "count" bytes from the front of the buffer. Also removes the bytes after them until the
// first byte that can begin a packet.
void PacketReader::DropBytes(size_t count) {
  while (count < bufferedSize_ && !IsMagic(buffer_[count])) ++count;
  if (count == 0) return;
  std::copy(buffer_.begin() + count, buffer_.begin() + bufferedSize_, buffer_.begin());
  bufferedSize_ -= count;
}

// The payload of a live packet:
//
//   0  u32  length of the frame, big-endian
//   4  u8   type of the frame
//   6       the frame
//
// A sound frame begins with a header of its own:
//
//   0  u32  factor A
//   4  u32  factor B: the samples have A x B bytes
//  20       name of the codec, 8 bytes
//  28  u32  sample rate
//  32  u32  bits per sample
//  36       samples
std::optional<DeviceFrame> ReadLiveFrame(const Packet& packet) {
  constexpr size_t kFrameOffset = 6;
  constexpr size_t kSamplesOffset = 36;
  if (packet.payload.size() < kFrameOffset) return std::nullopt;
  std::span<const uint8_t> data = packet.payload.subspan(kFrameOffset);
  data = data.first(std::min<size_t>(data.size(), ReadBigEndian32(packet.payload.data())));

  DeviceFrame frame{.data = data, .type = packet.payload[4], .timeMs = packet.clock};
  if (frame.type != kSound) return frame;
  if (data.size() < kSamplesOffset) return std::nullopt;
  const uint64_t samples = uint64_t{ReadLittleEndian32(&data[0])} * ReadLittleEndian32(&data[4]);
  frame.data = data.subspan(kSamplesOffset);
  frame.data = frame.data.first(std::min<uint64_t>(frame.data.size(), samples));
  frame.codec = ReadText(data.subspan(20, 8));
  frame.sampleRate = ReadLittleEndian32(&data[28]);
  frame.sampleWidth = ReadLittleEndian32(&data[32]);
  frame.channels = 1;
  return frame;
}

// The payload of a replay packet:
//
//   0  u32  length of the payload without its first 6 bytes, big-endian
//   4  u8   type of the frame
//   5  u8   subtype of the frame
//  14  u32  width
//  18  u32  height
//  26  u32  sample rate
//  30       name of the sound codec, 8 bytes
//  38  u32  bits per sample
//  70  u64  time in microseconds
//  78  u32  time in seconds since 1970
//  82       name of the video codec, valid only if "BRS " follows at 126
// 134       video data
// 138       sound data, if it is a sound frame
std::optional<ReplayFrame> ReadReplayFrame(const Packet& packet) {
  const std::span<const uint8_t> bytes = packet.payload;
  constexpr size_t kHeaderEnd = 134;
  if (bytes.size() < kHeaderEnd) return std::nullopt;

  ReplayFrame frame;
  frame.codec = "H264";
  frame.type = bytes[4];
  frame.subKind = bytes[5];
  frame.timeMs = base::ReadLittleEndian64(&bytes[70]) / 1000;
  frame.timeSec = ReadLittleEndian32(&bytes[78]);
  size_t headerSize = 128;
  size_t dataOffset = kHeaderEnd;
  if (frame.type == kSound) {
    headerSize += 4;
    dataOffset += 4;
    frame.codec = ReadText(bytes.subspan(30, 8));
    frame.sampleRate = ReadLittleEndian32(&bytes[26]);
    frame.sampleWidth = ReadLittleEndian32(&bytes[38]);
    frame.channels = 1;
  } else if (frame.type <= 3) {
    const std::string_view marker(reinterpret_cast<const char*>(&bytes[126]), 4);
    if (marker == "BRS ") frame.codec = ReadText(bytes.subspan(82, 44));
    frame.width = ReadLittleEndian32(&bytes[14]);
    frame.height = ReadLittleEndian32(&bytes[18]);
  }

  const size_t size = ReadBigEndian32(bytes.data());
  if (size <= headerSize || size - headerSize > bytes.size() - std::min(dataOffset, bytes.size())) {
    return std::nullopt;
  }
  frame.data = bytes.subspan(dataOffset, size - headerSize);
  return frame;
}

}  // namespace device_link::bubble
