// The picture size that a key frame announces.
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

// The coded size, in whole blocks: 1920 x 1088 for a 1080-line H.264 stream. Nothing when the key
// frame (an access unit in Annex B) has no usable parameter sets.
std::optional<PictureSize> GetWidthHeight(Codec codec, std::span<const uint8_t> keyFrame);

// The size of the picture that is shown.
std::optional<PictureSize> GetShownSize(Codec codec, std::span<const uint8_t> keyFrame);

}  // namespace media
