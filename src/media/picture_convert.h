// Pictures in other pixel formats and sizes.
#pragma once

#include <cstdint>
#include <vector>

#include "media/lens_circle.h"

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

  // Fills `to`, whose size, format and planes are set. False if FFmpeg can't convert the format.
  bool Convert(const AVFrame& from, AVFrame& to);

  // 8-bit RGBA in the picture's own size, rows without gaps.
  bool ConvertToRgba(const AVFrame& from, uint8_t* rgba);

 private:
  struct Conversion {
    int fromWidth = 0, fromHeight = 0, fromFormat = 0, colours = 0;
    int toWidth = 0, toHeight = 0, toFormat = 0;
    bool operator==(const Conversion&) const = default;
  };

  Conversion conversion_;
  SwsContext* scaler_ = nullptr;  // for task_
  std::vector<uint8_t> paddedRows_;
};

// The brightness of a decoded picture, in place; empty for one with more than 8 bits a sample.
GreyPicture GetLumaPlane(const AVFrame& picture);

// Planar YUV 4:2:0 to RGBA; the U and V planes share a stride.
bool ConvertYv12ToRgba(const uint8_t* y, const uint8_t* u, const uint8_t* v, int yStride,
                       int uvStride, int width, int height, uint8_t* rgba);

}  // namespace media
