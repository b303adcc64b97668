#include "media/lens_circle.h"

#include <algorithm>

namespace media {
namespace {

// Returns whether the bright part of a picture is large enough for the image of a complete lens,
// which fills most of the picture's height.
bool CanBeLens(const PixelBox& box, int pictureHeight) {
  return std::min(box.Width(), box.Height()) >= 0.7f * pictureHeight;
}

}  // namespace

PixelBox FindBoxAroundBrightPixels(const GreyPicture& picture, int brightnessThreshold,
                                   int searchEndColumn) {
  const int width = picture.width;
  const int height = picture.height;
  const auto isBright = [&](int x, int y) {
    return picture.pixels[size_t(picture.stride) * y + x] > brightnessThreshold;
  };

  PixelBox box{.left = width - 1, .top = height, .right = 0, .bottom = 0};
  for (int y = height / 3; y < 2 * height / 3; ++y) {
    // Check only the pixels outside the current box, since only they can enlarge it.
    for (int x = 10; x < box.left; ++x)
      if (isBright(x, y)) box.left = x;
    for (int x = width - 1; x > box.right; --x)
      if (isBright(x, y)) box.right = x;
  }
  for (int x = width / 3; x < searchEndColumn; ++x) {
    for (int y = 0; y < box.top; ++y)
      if (isBright(x, y)) box.top = y;
    for (int y = height - 1; y > box.bottom; --y)
      if (isBright(x, y)) box.bottom = y;
  }
  return box;
}

PixelBox FindLensBox(const GreyPicture& luma, int brightnessThreshold) {
  const int width = luma.width;
  const int height = luma.height;
  const PixelBox bright = FindBoxAroundBrightPixels(luma, brightnessThreshold, width / 2);
  const float boxWidth = bright.Width();
  const float boxHeight = bright.Height();
  PixelBox box = bright;

  const int margin = width / 2 - height / 2;
  const PixelBox middleSquare{margin + 50, 50, width - margin - 50, height - 50};
  if (boxWidth / boxHeight > 1.3f) {
    if (boxWidth < height) {
      box = middleSquare;
    } else {
      box.top = 0;
      box.bottom = height - 1;
    }
  }
  if (!CanBeLens(bright, height)) {
    const bool isHd = height == 720 || height == 1080;
    box = isHd ? PixelBox{100, 0, width - 100, height - 1} : middleSquare;
  }
  return box;
}

LensCircle FindLensCircle(const GreyPicture& luma) {
  constexpr int kThreshold = 130;
  const PixelBox box = FindBoxAroundBrightPixels(luma, kThreshold, luma.width / 2);
  if (!CanBeLens(box, luma.height)) return {};
  const int radius = box.Width() / 2;
  return {.x = box.left + radius, .y = box.top + box.Height() / 2, .radius = radius};
}

}  // namespace media
