// Finds the circle that a fisheye lens leaves in a video picture.
#pragma once

#include <cstdint>

namespace media {

// Position and size in pixels. The radius is 0 while the circle isn't known.
struct LensCircle {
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

// A picture with one byte per pixel, such as the brightness (luma) of a decoded picture.
struct GreyPicture {
  const uint8_t* pixels = nullptr;
  int stride = 0;
  int width = 0;
  int height = 0;
};

// Returns the smallest box around the pixels that are brighter than the threshold. Looks for the
// left and right edge in the middle third of the rows, and for the top and bottom edge in the
// columns from a third of the width up to endColumn. If no pixel is bright enough, left > right and
// top > bottom.
PixelBox FindBrightBox(const GreyPicture& picture, int threshold, int endColumn);

// Returns the part of a fisheye picture that the lens fills, which players crop the picture to.
// This is the bright part of the picture. If that can't be a lens, guesses the part from the
// picture's size.
PixelBox FindLensBox(const GreyPicture& luma, int threshold);

// Returns the lens circle. Its radius is 0 if the bright part of the picture can't be a complete
// lens.
LensCircle FindLensCircle(const GreyPicture& luma);

}  // namespace media
