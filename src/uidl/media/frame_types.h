// Small types for both the video and the sound of media channels.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <span>

#include "base/clock.h"

namespace uidl {

using base::Clock;
using base::milliseconds;

// Orders frame numbers, which start at 0 again after 0xffffffff. The compared numbers must be less
// than 2^31 apart.
struct WrappingLess {
  bool operator()(uint32_t a, uint32_t b) const { return static_cast<int32_t>(a - b) < 0; }
};

// Limits how many sound frames a sender or a receiver stores. The limit can only be raised.
class SoundBufferLimit {
 public:
  static constexpr size_t kHighestLimit = 256;

  size_t maxFrames() const { return maxFrames_; }
  void RaiseSoundFrameLimit(size_t frames) {
    maxFrames_ = std::max(maxFrames_, std::min(frames, kHighestLimit));
  }

 private:
  size_t maxFrames_ = 128;
};

// The caller's buffers for one frame, and a description of the frame that was read into them.
struct FrameBuffers {
  std::span<uint8_t> data;
  std::span<uint8_t> info;
  // How many bytes of a video frame's info may be cut off if the info buffer is too small. If more
  // bytes don't fit, the frame can't be read. Not used for sound.
  size_t cuttableInfoBytes = 8;

  // Set when a frame is read:
  size_t receivedBytes = 0;  // bytes of the frame's data that were received and copied
  size_t frameSize = 0;      // bytes of data in the complete frame
  size_t infoLength = 0;
  uint32_t number = 0;
};

}  // namespace uidl
