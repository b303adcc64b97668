// Reads and writes the messages between a client and a device: requests, replies and media frames.
// Fields that are missing at the end of a reply are read as 0.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/device_frame.h"

namespace p2p_link {

using Bytes = std::span<const uint8_t>;

// The commands of requests. The command of a reply is the command of its request plus 1.
enum Request : uint32_t {
  kLogin = 10,
  kPtz = 20,
  kStream = 30,
  kRecordings = 40,
  kVconData = 50,
  kTalk = 60,
  kSetup = 80,
  kFindFile = 90,
  kFindNextFile = 100,
  kFindStop = 110,
  kNonce = 120,
  kSignedLogin = 130,
  kLongLogin = 140,
  kLongSetup = 150,
  kBandwidth = 160,
};

enum StreamOperation : uint32_t { kCloseStream = 1, kOpenStream = 2 };

constexpr size_t kRecordSize = 20;  // size in bytes of each entry in a list of recordings

struct Reply {
  uint32_t id = 0;  // the id of the request that this reply answers
  uint32_t command = 0;
  int32_t status = 0;  // 0: success
  Bytes payload;
  Bytes data;  // additional data after the payload; empty in most replies

  uint32_t ReadPayloadNumber(size_t offset) const;
  // Returns the string that starts at this offset of the payload and ends before the next NUL.
  std::string ReadPayloadText(size_t offset) const;
};

enum FrameKind : uint32_t { kLive = 0, kRecorded = 1, kVoice = 2 };
using enum base::FrameType;

struct Frame : base::DeviceFrame {
  uint32_t kind = kLive;
  // The number of a video frame within its channel. Not all devices number their frames.
  std::optional<uint32_t> sequenceNumber;

  bool IsVideo() const { return type == kKeyFrame || type == kVideo; }
};

bool IsReply(Bytes message);
// Returns the complete size of the reply at the start of the message, including the data after the
// payload. The message may contain only the first part of the reply.
size_t GetReplySize(Bytes message);
std::optional<Reply> ReadReply(Bytes message);

// Returns the complete size of the frame at the start of the message, or 0 if there is no frame.
// The message may contain only the first part of the frame.
size_t GetFrameSize(Bytes message);
std::optional<Frame> ReadFrame(Bytes message);

// Encodes the numbers as 32-bit numbers in little-endian order.
std::string PackNumbers(std::initializer_list<uint32_t> numbers);
// Returns the text with exactly this size. A shorter text gets NULs at the end, and a longer text
// is cut off.
std::string PadText(std::string_view text, size_t size);

std::string MakeRequest(Request kind, uint32_t id, std::string_view payload, std::string_view data);

constexpr size_t kLongestCodecName = 7;
std::string MakeVoiceFrame(const base::DeviceFrame& voice);

}  // namespace p2p_link
