// Reads the size of a video's pictures from a key frame.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "media/frame.h"

namespace media {

struct PictureSize {
  int width = 0;
  int height = 0;
};

// Returns the size in which the pictures are coded, for example 1920 x 1088 for video with 1080
// lines, because codecs work with blocks. "keyFrame" is an access unit in Annex B format. Returns
// nullopt if it has no usable parameter sets.
std::optional<PictureSize> GetWidthHeight(Codec codec, std::span<const uint8_t> keyFrame);

// Returns the size in which the pictures are shown, for example 1920 x 1080. Returns nullopt if the
// key frame has no usable parameter sets.
std::optional<PictureSize> GetShownSize(Codec codec, std::span<const uint8_t> keyFrame);

}  // namespace media
