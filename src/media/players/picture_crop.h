// Players use these functions to crop the pictures of fisheye cameras to the part that the lens
// fills.
#pragma once

#include <optional>

#include "media/ffmpeg_handles.h"
#include "media/lens_circle.h"

namespace media {

// Enlarges the box to an even width and height. Returns nullopt if the box is empty or extends
// beyond the picture.
std::optional<PixelBox> RoundUpToEvenSize(const AVFrame& containingPicture, PixelBox box);

// Returns the given part of the picture without copying any pixels.
FfmpegHandle<AVFrame> CropPicture(const AVFrame& picture, const PixelBox& part);

}  // namespace media
