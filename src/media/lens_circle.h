// Finds the round image that a fisheye lens produces in a video picture.
#pragma once

#include <cstdint>

namespace media {

// The centre and the radius of a fisheye lens's round image, in pixels. The radius is 0 if the
// circle isn't known.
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

// Returns the smallest box around the pixels that are brighter than the threshold. If there are
// none, returns a box with left > right and top > bottom.
//
// Searches for the left and right edges only in the middle third of the rows, and for the top and
// bottom edges only in the columns from a third of the width to "searchEndColumn".
PixelBox FindBoxAroundBrightPixels(const GreyPicture& picture, int brightnessThreshold,
                                   int searchEndColumn);

// Returns the part of a fisheye picture that contains the image of the lens. Usually this is the
// bright part of the picture. If that part is too small for a lens, the result is a guess.
PixelBox FindLensBox(const GreyPicture& luma, int brightnessThreshold);

// Returns the lens circle in a picture. Its radius is 0 if the bright part of the picture is too
// small for the image of a complete lens.
LensCircle FindLensCircle(const GreyPicture& luma);

}  // namespace media
