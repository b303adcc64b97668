// The packets of the bubble protocol, which carries live video, record playback and commands over
// TCP. Numbers in a packet's head are big-endian, those in commands and replay heads little-endian.
//
//   0   u8   magic: 0xAA live, 0xAB replay
//   1   u32  length of what follows
//   5   u8   type
//   6   u32  the sender's clock in milliseconds
//   10       payload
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

// Types of packets; some mean one thing to the device and another from it.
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
  kReplayRequest10 = 5,
  kReplayRequest11 = 8,
};

// --- Writing -----------------------------------------------------------------------------------

std::string MakePacket(Magic magic, PacketType type, std::string_view payload = {});

// A message: its bytes behind their count.
std::string MakeMessage(std::string_view message);

// Bit c % 32 of word c / 32 stands for channel c. There are as many words as it takes, at least
// one.
std::vector<uint32_t> MakeChannelsext(const std::vector<uint8_t>& channels);

// Asks for the frames of some recordings, in the form that the device's bubble version knows ("1.0"
// or "1.1"); empty for any other version.
std::string MakeReplayRequest(std::string_view version, const RecordRange& range);

// --- Reading -----------------------------------------------------------------------------------

struct Packet {
  uint8_t type = 0;
  uint32_t clock = 0;
  std::span<const uint8_t> payload;
};

// Finds the packets in a stream of bytes. They are received into its buffer and read where they
// lie:
//
//   const auto room = reader.Room();
//   const ssize_t count = recv(fd, room.data(), room.size(), 0);
//   if (const auto packet = reader.Received(count)) ...
//
// Bytes between packets are skipped.
class PacketReader {
 public:
  // Where the stream's next bytes belong. Empty when the stream is broken: a packet announced more
  // than kLongestIncoming. Ends the life of the packet before.
  std::span<uint8_t> Room();
  // Takes the bytes now in the room; answers the packet that they complete, if any.
  std::optional<Packet> Received(size_t count);

  // The same for bytes that somebody else received: takes some of them off the front; call it until
  // none are left. Here a packet that is too long costs nothing but itself.
  std::optional<Packet> Take(std::span<const uint8_t>& bytes);

 private:
  size_t FirstPacketSize() const;
  void Drop(size_t count);

  std::vector<uint8_t> buffer_;
  size_t held_ = 0;      // bytes at the front of the buffer
  size_t finished_ = 0;  // of them, those of the packet handed out last
};

// The frame in a live packet of type kData, cut to what is there; nothing when not even its head
// is. The codec of a picture isn't in the packet: the stream list has it.
std::optional<DeviceFrame> ReadLiveFrame(const Packet& packet);

struct ReplayFrame : DeviceFrame {
  uint8_t subKind = 0;
  uint32_t timeSec = 0;  // when it was recorded, seconds since 1970
};

// The frame in a replay packet of type kData.
std::optional<ReplayFrame> ReadReplayFrame(const Packet& packet);

}  // namespace device_link::bubble
