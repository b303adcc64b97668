// Reads and writes the packets of the bubble protocol, which transmits live video, recordings and
// commands over TCP. A packet consists of these fields:
//
//   0   u8   magic: 0xAA for live packets, 0xAB for packets about recordings
//   1   u32  length of the rest of the packet
//   5   u8   type
//   6   u32  the sender's clock in milliseconds
//   10       payload
//
// These numbers are big-endian. The numbers in commands and in the headers of recorded frames are
// little-endian, unless a comment says otherwise.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "device_link/device_types.h"

namespace device_link::bubble {

enum Magic : uint8_t { kLive = 0xAA, kReplay = 0xAB };

// Types of packets. The same number can mean different things, depending on the packet's magic and
// on whether the client or the device has sent the packet.
enum PacketType : uint8_t {
  kMessage = 0,
  kData = 1,
  kHeartbeat = 2,
  kOpenByChannel = 4,
  kRefused = 8,
  kOpenStream = 10,

  kPauseReplay = 2,
  kContinueReplay = 3,
  kStopReplay = 4,
  kReplayRequestVersion10 = 5,
  kReplayRequestVersion11 = 8,
};

// --- Writing packets ---------------------------------------------------------------------------

std::string MakePacket(Magic magic, PacketType type, std::string_view payload = {});

// Returns a packet that contains a command message, preceded by the message's length.
std::string MakeMessagePacket(std::string_view message);

// Returns a bit mask of the channels: channel c is bit c % 32 of word c / 32. The result has as
// many words as the highest channel requires, but at least one.
std::vector<uint32_t> MakeChannelsext(const std::vector<uint8_t>& channels);

// Returns a request for the frames of recordings, in the format of the device's bubble version
// ("1.0" or "1.1"). Returns an empty string for any other version.
std::string MakePlaybackRequest(std::string_view protocolVersion, const RecordRange& range);

// --- Reading packets ---------------------------------------------------------------------------

struct Packet {
  uint8_t type = 0;
  uint32_t clock = 0;
  std::span<const uint8_t> payload;
};

// Divides a stream of bytes into packets, and skips bytes that don't belong to a packet. The caller
// writes received data directly into the reader's buffer:
//
//   const auto buffer = reader.GetReceiveBuffer();
//   const ssize_t count = recv(fd, buffer.data(), buffer.size(), 0);
//   if (const auto packet = reader.AddReceivedBytes(count)) ...
class PacketReader {
 public:
  // Returns the buffer for the next bytes of the stream. After this call, the packet that was
  // returned last is no longer valid.
  //
  // The buffer is empty if a packet claims to be longer than kMaxIncomingMessageSize. The caller
  // must then close the connection.
  std::span<uint8_t> GetReceiveBuffer();
  // Must be called after "count" bytes have been written to the receive buffer. Returns the packet
  // that these bytes complete, if any.
  std::optional<Packet> AddReceivedBytes(size_t count);

  // Reads packets from the caller's own buffer, as an alternative to the two functions above. Each
  // call removes bytes from the front of "bytes", and returns the packet that they complete, if
  // any. Must be called until "bytes" is empty.
  std::optional<Packet> ReadPacket(std::span<const uint8_t>& bytes);

 private:
  size_t GetFirstPacketSize() const;
  void DropBytes(size_t count);

  std::vector<uint8_t> buffer_;
  size_t bufferedSize_ = 0;  // number of received bytes in buffer_
  size_t returnedSize_ = 0;  // size of the packet that was returned last
};

// Returns the frame in a live packet of type kData, or nullopt if the frame's header is incomplete.
// For video frames, the field "codec" is empty, because these packets don't contain the codec. The
// device's stream list contains it.
std::optional<DeviceFrame> ReadLiveFrame(const Packet& packet);

struct ReplayFrame : DeviceFrame {
  uint8_t subKind = 0;
  uint32_t timeSec = 0;  // when the frame was recorded, in seconds since 1970
};

// Returns the frame in a replay packet of type kData, or nullopt if the packet is malformed.
std::optional<ReplayFrame> ReadReplayFrame(const Packet& packet);

}  // namespace device_link::bubble
