// What both pictures and sound need to be put in order and handed out.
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

// Puts the numbers of frames in order, also when they begin anew after the highest one. They have to
// lie within half their range.
struct Earlier {
  bool operator()(uint32_t a, uint32_t b) const { return static_cast<int32_t>(a - b) < 0; }
};

// How many frames of sound an end keeps.
class SoundSlots {
 public:
  static constexpr size_t kMost = 256;

  size_t count() const { return count_; }
  void Grow(size_t count) { count_ = std::max(count_, std::min(count, kMost)); }

 private:
  size_t count_ = 128;
};

// Where a frame goes, and what has come of it.
struct FrameRoom {
  std::span<uint8_t> data;
  std::span<uint8_t> info;
  // So much of a picture's information may be cut off for want of room; of sound's, any.
  size_t cuttableInfo = 8;

  size_t received = 0;  // bytes of the data
  size_t size = 0;      // of the whole frame
  size_t infoLength = 0;
  uint32_t number = 0;
};

}  // namespace uidl
