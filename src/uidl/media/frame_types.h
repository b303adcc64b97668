// Small types that the video and sound code of media channels have in common.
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

// Compares frame numbers, which start at 0 again after the highest 32-bit number. The numbers to be
// compared must not be further apart than half of that range.
struct WrappingLess {
  bool operator()(uint32_t a, uint32_t b) const { return static_cast<int32_t>(a - b) < 0; }
};

// How many sound frames a sender or receiver keeps. This number can grow but not shrink.
class SoundBufferLimit {
 public:
  static constexpr size_t kHighestLimit = 256;

  size_t maxFrames() const { return maxFrames_; }
  void RaiseTo(size_t count) { maxFrames_ = std::max(maxFrames_, std::min(count, kHighestLimit)); }

 private:
  size_t maxFrames_ = 128;
};

// The caller's buffers for one frame, and a description of the frame that was read into them.
struct FrameBuffers {
  std::span<uint8_t> data;
  std::span<uint8_t> info;
  // How many bytes of a video frame's info may be cut off if the info buffer is too small. The info
  // of a sound frame is always cut to the size of the buffer.
  size_t cuttableInfoBytes = 8;

  // Set when a frame is read:
  size_t receivedBytes = 0;  // bytes of the frame's data that have arrived
  size_t frameSize = 0;      // bytes of the complete frame's data
  size_t infoLength = 0;
  uint32_t number = 0;
};

}  // namespace uidl
