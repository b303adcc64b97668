// The round picture of a fisheye lens inside a video picture.
#pragma once

#include <cstdint>

namespace media {

struct LensCircle {  // in pixels; radius 0: none is known
  int x = 0;
  int y = 0;
  int radius = 0;
};

struct PixelBox {
  int left = 0;
  int top = 0;
  int right = 0;
  int bottom = 0;

  int Width() const { return right - left; }
  int Height() const { return bottom - top; }
};

// One byte a pixel: the luma plane of a decoded picture, or a grey picture.
struct GreyPicture {
  const uint8_t* pixels = nullptr;
  int stride = 0;
  int width = 0;
  int height = 0;
};

// The outermost pixels brighter than the threshold. Left and right are sought in the middle third
// of the rows, top and bottom in the columns from a third of the width up to endColumn. Without any
// bright pixel the box is inside out: left > right and top > bottom.
PixelBox FindBrightBox(const GreyPicture& picture, int threshold, int endColumn);

// The box to cut out of a fisheye picture: the bright one, or a guess from the picture's size where
// the lens can't have that shape.
PixelBox FindLensBox(const GreyPicture& luma, int threshold);

// Radius 0 when what is bright can't be a whole lens.
LensCircle FindLensCircle(const GreyPicture& luma);

}  // namespace media
