// Decoded pictures in other pixel formats and sizes.
#pragma once

#include <cstdint>
#include <vector>

struct AVFrame;
struct SwsContext;

namespace media {

// Keeps its tables from picture to picture, so a stream has a converter of its own. Not for several
// threads at once.
class PictureConverter {
 public:
  PictureConverter() = default;
  ~PictureConverter();
  PictureConverter(const PictureConverter&) = delete;
  PictureConverter& operator=(const PictureConverter&) = delete;

  // 8-bit RGBA in the picture's own size, rows without gaps. False for a picture in a format that
  // can't be converted.
  bool ToRgba(const AVFrame& picture, uint8_t* rgba);

  // 8-bit RGB in any size.
  bool ToRgb(const AVFrame& picture, int width, int height, uint8_t* rgb, int stride);

 private:
  bool Convert(const AVFrame& picture, int format, int width, int height, uint8_t* out, int stride);

  SwsContext* scaler_ = nullptr;
};

// Planar YUV 4:2:0 to RGBA; the U and V planes share a stride.
bool Yv12ToRgba(const uint8_t* y, const uint8_t* u, const uint8_t* v, int yStride, int uvStride,
                int width, int height, uint8_t* rgba);

}  // namespace media
