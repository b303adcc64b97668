// Streams as a device library delivers them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "connection/connector.h"
#include "test_support/test_video.h"

struct SentFrame {
  std::vector<uint8_t> data;
  uint32_t type = connection::kSound;
  uint64_t ms = 0;
  uint32_t seconds = 0;
  std::string codec;

  connection::DeviceFrame AsDeviceFrame() const {
    return {.data = data, .type = type, .timeMs = ms, .seconds = seconds, .codec = codec};
  }
};

// Test pictures with their numbers, the first one at the time given. With "size", each frame is
// filled up to so many bytes.
std::vector<SentFrame> MakeVideo(const test_support::VideoOptions& options, uint64_t ms = 0,
                                 size_t size = 0);

// The painted numbers of a recording's pictures, in order.
std::vector<int> NumbersInFile(const std::string& path);

// Its sound: one channel, 8000 samples a second.
std::vector<int16_t> SoundInFile(const std::string& path);
