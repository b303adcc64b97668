// Converts pictures to other pixel formats and sizes.
#pragma once

#include <cstdint>
#include <vector>

#include "media/lens_circle.h"

struct AVFrame;
struct SwsContext;

namespace media {

// Each stream should have its own converter. A converter prepares tables for the size and format of
// the pictures, and reuses them as long as these don't change. Only one thread at a time may use a
// converter.
class PictureConverter {
 public:
  PictureConverter() = default;
  ~PictureConverter();
  PictureConverter(const PictureConverter&) = delete;
  PictureConverter& operator=(const PictureConverter&) = delete;

  // Converts a picture to the size and format of "to", whose pixels must already be allocated.
  // Returns false if FFmpeg can't convert between the two formats.
  bool Convert(const AVFrame& from, AVFrame& to);

  // Converts a picture to 8-bit RGBA without changing its size. Writes width x height x 4 bytes to
  // "rgba". Returns false if FFmpeg can't convert the picture's format.
  bool ConvertToRgba(const AVFrame& from, uint8_t* rgba);

 private:
  struct Conversion {
    int fromWidth = 0, fromHeight = 0, fromFormat = 0, colours = 0;
    int toWidth = 0, toHeight = 0, toFormat = 0;
    bool operator==(const Conversion&) const = default;
  };

  Conversion conversion_;
  SwsContext* scaler_ = nullptr;  // prepared for the formats and sizes in conversion_
  std::vector<uint8_t> paddedRows_;
};

// Returns the brightness (luma) of a decoded picture without copying it. Returns an empty picture
// if the picture's format has no separate luma plane with 8 bits per pixel.
GreyPicture GetLumaPlane(const AVFrame& picture);

// Converts planar YUV 4:2:0 to RGBA. "uvStride" is the stride of both the U and the V plane.
bool ConvertYv12ToRgba(const uint8_t* y, const uint8_t* u, const uint8_t* v, int yStride,
                       int uvStride, int width, int height, uint8_t* rgba);

}  // namespace media
