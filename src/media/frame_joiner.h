// Some devices send what stands in front of a picture by itself: delimiters and the parameter sets that
// a key frame needs.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "media/frame.h"

namespace media {

// For one stream. Not for several threads at once.
class FrameJoiner {
 public:
  // The frame with all that came by itself before it, good until the next call. Nothing while its
  // picture is still to come.
  std::optional<MediaFrame> JoinWithParameterSets(const MediaFrame& frame);

  // Another stream begins.
  void Reset() { isWaitingForPicture_ = false; }

 private:
  std::vector<uint8_t> data_;  // waits for its picture, or has been joined to it
  bool isWaitingForPicture_ = false;
  bool isKeyFrame_ = false;
};

}  // namespace media
