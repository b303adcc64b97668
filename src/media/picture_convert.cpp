#include "media/picture_convert.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

#include <cstring>

#include "media/ffmpeg_handles.h"

namespace media {
namespace {

// Selects the colour matrix that the stream's encoder has used. If the stream doesn't state the
// matrix, selects FFmpeg's default.
void SetColourMatrix(SwsContext* scaler, int colourMatrix) {
  int *from, *to;
  int fromRange, toRange, brightness, contrast, saturation;
  if (sws_getColorspaceDetails(scaler, &from, &fromRange, &to, &toRange, &brightness, &contrast,
                               &saturation) < 0)
    return;
  sws_setColorspaceDetails(scaler, sws_getCoefficients(colourMatrix), fromRange, to, toRange,
                           brightness, contrast, saturation);
}

// Copies a plane row by row. Unlike FFmpeg's function, accepts a stride that is less than the
// width, which some applications pass for pictures with an odd width.
void CopyPlane(const uint8_t* from, int stride, int width, int height, AVFrame& to, int plane) {
  for (int y = 0; y < height; ++y) {
    std::memcpy(to.data[plane] + ptrdiff_t{y} * to.linesize[plane], from + ptrdiff_t{y} * stride,
                width);
  }
}

}  // namespace

PictureConverter::~PictureConverter() {
  sws_freeContext(scaler_);
}

bool PictureConverter::Convert(const AVFrame& from, AVFrame& to) {
  const Conversion conversion{from.width, from.height, from.format, from.colorspace,
                              to.width,   to.height,   to.format};
  if (!scaler_ || conversion != conversion_) {
    sws_freeContext(scaler_);
    scaler_ = sws_getContext(from.width, from.height, static_cast<AVPixelFormat>(from.format),
                             to.width, to.height, static_cast<AVPixelFormat>(to.format),
                             SWS_BICUBIC, nullptr, nullptr, nullptr);
    if (!scaler_) return false;
    SetColourMatrix(scaler_, from.colorspace);
    conversion_ = conversion;
  }
  return sws_scale(scaler_, from.data, from.linesize, 0, from.height, to.data, to.linesize) > 0;
}

bool PictureConverter::ConvertToRgba(const AVFrame& from, uint8_t* rgba) {
  AVFrame to{};
  to.width = from.width;
  to.height = from.height;
  to.format = AV_PIX_FMT_RGBA;
  to.data[0] = rgba;
  to.linesize[0] = from.width * 4;

  // FFmpeg's fast conversion handles groups of 16 pixels. If the width isn't a multiple of 16, it
  // leaves out the last columns or writes beyond the end of the picture.
  if (from.width % 16 == 0) return Convert(from, to);

  to.linesize[0] = (from.width + 31) / 16 * 16 * 4;
  paddedRows_.resize(size_t(to.linesize[0]) * to.height);
  to.data[0] = paddedRows_.data();
  if (!Convert(from, to)) return false;
  const size_t row = size_t(from.width) * 4;
  for (int y = 0; y < to.height; ++y)
    std::memcpy(rgba + y * row, paddedRows_.data() + size_t(to.linesize[0]) * y, row);
  return true;
}

GreyPicture GetLumaPlane(const AVFrame& picture) {
  const AVPixFmtDescriptor* const format =
      av_pix_fmt_desc_get(static_cast<AVPixelFormat>(picture.format));
  if (!format || format->comp[0].depth != 8 || format->comp[0].step != 1) return {};
  return {.pixels = picture.data[0],
          .stride = picture.linesize[0],
          .width = picture.width,
          .height = picture.height};
}

// Converts a copy of the planes, because FFmpeg may read beyond the end of a plane if the width
// isn't a multiple of 16 pixels.
bool ConvertYv12ToRgba(const uint8_t* y, const uint8_t* u, const uint8_t* v, int yStride,
                       int uvStride, int width, int height, uint8_t* rgba) {
  if (!y || !u || !v || !rgba) return false;
  const FfmpegHandle<AVFrame> from(av_frame_alloc());
  from->width = width;
  from->height = height;
  from->format = AV_PIX_FMT_YUV420P;
  if (av_frame_get_buffer(from.get(), 0) < 0) return false;
  CopyPlane(y, yStride, width, height, *from, 0);
  CopyPlane(u, uvStride, (width + 1) / 2, (height + 1) / 2, *from, 1);
  CopyPlane(v, uvStride, (width + 1) / 2, (height + 1) / 2, *from, 2);
  return PictureConverter().ConvertToRgba(*from, rgba);
}

}  // namespace media
