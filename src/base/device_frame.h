// One frame as a device sends it, whatever protocol it speaks.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace base {

// The devices' own numbers. Some have further ones, which are passed on as they are.
enum FrameType : uint32_t { kSound = 0, kKeyFrame = 1, kVideo = 2, kDeviceInformation = 15 };

struct DeviceFrame {
  std::span<const uint8_t> data;  // in the receive buffer: good during the call only
  uint32_t type = kSound;
  uint64_t timeMs = 0;   // the device's clock
  uint32_t seconds = 0;  // frames of recordings: since 1970; 0 if the device doesn't tell
  int channel = -1;      // -1: the device doesn't tell
  std::string codec;     // "H264", "H265", "G711A"...; empty when the device doesn't tell

  uint32_t width = 0;  // these three for pictures
  uint32_t height = 0;
  uint32_t frameRate = 0;   // 0 if the device doesn't tell
  uint32_t sampleRate = 0;  // these four for sound
  uint32_t sampleWidth = 0;
  uint32_t channels = 0;
  float compressionRatio = 0;  // 0 if the device doesn't tell
};

}  // namespace base
