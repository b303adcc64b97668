// What a client and a device say to each other over a link: requests, replies and media frames.
// A part of a reply that isn't there counts as zeros.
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

// The reply to a request is the command after it.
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

constexpr size_t kRecordSize = 20;  // in a list of recordings

struct Reply {
  uint32_t id = 0;  // of the request
  uint32_t command = 0;
  int32_t status = 0;  // 0: success
  Bytes payload;
  Bytes data;  // what follows the payload

  uint32_t Number(size_t offset) const;
  // The rest of the payload, up to the first NUL.
  std::string Text(size_t offset) const;
};

enum FrameKind : uint32_t { kLive = 0, kRecorded = 1, kVoice = 2 };
using enum base::FrameType;

struct Frame {
  uint32_t kind = kLive;
  uint32_t type = kSound;
  uint32_t channel = 0;
  uint64_t ms = 0;
  std::string codec;
  // Video has a size, everything else may have the form of sound.
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t sampleRate = 0;
  uint32_t sampleWidth = 0;
  uint32_t channels = 0;
  float compressionRatio = 0;  // of voice that is sent
  Bytes data;

  // Some devices number the video frames of each channel.
  std::optional<uint32_t> number;

  bool IsVideo() const { return type == kKeyFrame || type == kVideo; }
};

bool IsReply(Bytes message);
// The size of the reply that begins here, with what follows its payload.
size_t ReplySize(Bytes message);
std::optional<Reply> ReadReply(Bytes message);

// The size of the whole frame that begins here; 0 if none does.
size_t FrameSize(Bytes message);
std::optional<Frame> ReadFrame(Bytes message);

// For the payloads of requests.
std::string Words(std::initializer_list<uint32_t> words);
std::string Field(std::string_view text, size_t size);  // filled up with NULs

std::string MakeRequest(Request kind, uint32_t id, std::string_view payload, std::string_view data);

constexpr size_t kLongestCodecName = 7;
std::string MakeVoiceFrame(const Frame& voice);

}  // namespace p2p_link
