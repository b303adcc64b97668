// A video or sound frame from a device. All device protocols use this same structure.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace base {

// The types of frames, as devices number them. Some devices send other numbers, too. These are
// stored in DeviceFrame::type unchanged.
enum FrameType : uint32_t { kSound = 0, kKeyFrame = 1, kVideo = 2, kDeviceInformation = 15 };

struct DeviceFrame {
  // Points into the receive buffer. Valid only during the callback that receives this frame.
  std::span<const uint8_t> data;
  uint32_t type = kSound;
  uint64_t timeMs = 0;   // timestamp from the device's clock, in milliseconds
  uint32_t seconds = 0;  // only for recordings: seconds since 1970; 0 if unknown
  int channel = -1;      // number of the camera that has sent the frame; -1 if unknown
  std::string codec;     // "H264", "H265", "G711A" and so on; empty if unknown

  // Set for video frames only:
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t frameRate = 0;  // pictures per second; 0 if unknown

  // Set for sound frames only:
  uint32_t sampleRate = 0;
  uint32_t sampleWidth = 0;  // bits per sample
  uint32_t channels = 0;
  float compressionRatio = 0;  // 0 if unknown
};

}  // namespace base
