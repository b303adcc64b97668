/*
 * Evens out and checks crop boxes, and applies them through FFmpeg's cropping fields.
 */
#include "media/players/picture_crop.h"

namespace media {

std::optional<PixelBox> RoundUpToEvenSize(const AVFrame& containingPicture, PixelBox box) {
  // Columns 10 to 15 become 10 to 16. At the picture's edge, this growth can lead to nullopt.
  box.right += box.Width() % 2;
  box.bottom += box.Height() % 2;
  const bool isPart = box.left >= 0 && box.top >= 0 && box.right <= containingPicture.width &&
                      box.bottom <= containingPicture.height && box.Width() > 0 && box.Height() > 0;
  if (!isPart) return std::nullopt;
  return box;
}

FfmpegHandle<AVFrame> CropPicture(const AVFrame& picture, const PixelBox& part) {
  FfmpegHandle<AVFrame> cut(av_frame_clone(&picture));
  cut->crop_left = part.left;
  cut->crop_top = part.top;
  cut->crop_right = picture.width - part.right;
  cut->crop_bottom = picture.height - part.bottom;
  // Without this flag, FFmpeg may cut less off the left to keep the data aligned.
  av_frame_apply_cropping(cut.get(), AV_FRAME_CROP_UNALIGNED);
  return cut;
}

}  // namespace media
