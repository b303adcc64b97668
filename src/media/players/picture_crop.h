// Players cut the pictures of fisheye cameras to the part that the lens fills.
#pragma once

#include <optional>

#include "media/ffmpeg_handles.h"
#include "media/lens_circle.h"

namespace media {

// The box with an even width and height; nothing if it isn't a part of the picture.
std::optional<PixelBox> RoundUpToEvenSize(const AVFrame& picture, PixelBox box);

// The picture's part, in place.
FfmpegHandle<AVFrame> CropPicture(const AVFrame& picture, const PixelBox& part);

}  // namespace media
