// Joins pictures with their parameter sets. A key frame can't be decoded without its parameter
// sets, but some devices send the parameter sets as separate frames.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "media/frame.h"

namespace media {

// Streams that are received at the same time need separate FrameJoiners. Only one thread at a time
// may use a FrameJoiner.
class FrameJoiner {
 public:
  // If the frame contains no picture, for example only parameter sets, stores its data and returns
  // nullopt. Otherwise returns the frame, with the stored data before the picture. The returned
  // frame is valid until the next call.
  std::optional<MediaFrame> JoinWithParameterSets(const MediaFrame& frame);

  // Must be called when another stream begins. Discards the stored data.
  void ResetForNewStream() { isWaitingForPicture_ = false; }

 private:
  // Collects the data of frames that contain no picture, and then the data of the next picture. The
  // joined frame refers to this memory, so the data is cleared only when the next frame is added.
  std::vector<uint8_t> data_;
  bool isWaitingForPicture_ = false;
  bool isKeyFrame_ = false;
};

}  // namespace media
