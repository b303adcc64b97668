// Joins pictures with their parameter sets. A key frame can't be decoded without its parameter
// sets, but some devices send them, and other data that precedes a picture, as separate frames.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "media/frame.h"

namespace media {

// Handles the frames of one stream. Only one thread at a time may use a FrameJoiner.
class FrameJoiner {
 public:
  // Returns the frame, joined with the data that was held back for it. The result is valid until
  // the next call. If the frame contains no picture, holds back its data for the next frame and
  // returns nullopt.
  std::optional<MediaFrame> JoinWithParameterSets(const MediaFrame& frame);

  // Must be called when another stream begins. Discards the data that was held back.
  void Reset() { isWaitingForPicture_ = false; }

 private:
  std::vector<uint8_t> data_;  // held back for the next picture, or already joined with it
  bool isWaitingForPicture_ = false;
  bool isKeyFrame_ = false;
};

}  // namespace media
