// Makes test video in the form that device libraries deliver, and reads the pictures and the sound
// of recorded files.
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

// Returns test pictures with painted numbers. The first frame has the given time. If "minFrameSize"
// is set, smaller frames are padded to this size in bytes.
std::vector<SentFrame> MakeVideo(const test_support::VideoOptions& options, uint64_t firstMs = 0,
                                 size_t minFrameSize = 0);

// Returns the numbers painted into a recording's pictures, in order.
std::vector<int> ReadFrameNumbers(const std::string& path);

// Returns the sound of a recording: one channel with 8000 samples per second.
std::vector<int16_t> ReadSound(const std::string& path);
