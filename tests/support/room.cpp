/*
 * Draws the room by following lines of sight. Paint spreads sample points over the picture, and
 * the caller's function turns a point into a direction with the parts right, back and down.
 * RoomColourAt then finds the surface that this direction meets first and returns its colour
 * there.
 */
#include "test_support/room.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace test_support {
namespace {

constexpr float kRoomHeight = 2.5f;  // metres

struct Light {
  float red = 0, green = 0, blue = 0;
};

// Returns the colour that a camera in the middle of the room, at this height in metres, sees in a
// direction.
Light RoomColourAt(float right, float back, float down, float cameraHeight) {
  // These are the multiples of the direction at which it reaches each surface; the smallest one
  // wins. The lower limit of 1e-6 avoids a division by zero: a direction with right = 0 gets
  // 3,000,000 for the side walls, so another surface is nearer.
  const float toSideWall = 3 / std::max(std::abs(right), 1e-6f);
  const float toEndWall = 2 / std::max(std::abs(back), 1e-6f);
  const float toFloorOrCeiling =
      (down > 0 ? cameraHeight : kRoomHeight - cameraHeight) / std::max(std::abs(down), 1e-6f);
  const float distance = std::min({toSideWall, toEndWall, toFloorOrCeiling});
  const float x = right * distance;
  const float y = back * distance;
  // Comparing floats with == works here because std::min returns one of its arguments unchanged.
  if (distance == toFloorOrCeiling && down < 0) {
    return std::hypot(x, y) < 0.5f ? Light{255, 240, 170} : Light{225, 225, 225};
  }
  if (distance == toFloorOrCeiling) {
    // Tiles are half a metre wide, and the parity of column plus row makes the chequered pattern.
    // For x = 0.7 and y = -0.2 the sum is 1 + -1 = 0, a light tile.
    const int tile = int(std::floor(x * 2) + std::floor(y * 2));
    return tile % 2 == 0 ? Light{205, 205, 195} : Light{120, 120, 115};
  }
  const bool isSideWall = distance == toSideWall;
  const float alongWall = isSideWall ? y : x;
  const float height = cameraHeight - down * distance;
  if (height < 2 && std::abs(alongWall - 0.8f) < 0.45f) return {100, 65, 35};
  if (height > 1.2f && height < 1.8f && std::abs(alongWall + 0.8f) < 0.4f) return {245, 245, 245};
  if (isSideWall) return right < 0 ? Light{200, 70, 60} : Light{230, 190, 70};
  return back < 0 ? Light{80, 165, 90} : Light{75, 110, 195};
}

// Paints a picture. Each pixel is the mean colour of 4 x 4 points. "lightAt" gets a point's
// coordinates, which run from 0 to 1, starting at the top left corner.
Picture Paint(int width, int height, const std::function<Light(float x, float y)>& lightAt) {
  constexpr int kPointsPerSide = 4;
  Picture picture(width, height);
  for (int y = 0; y < height; y++) {
    for (int x = 0; x < width; x++) {
      Light sum;
      // The points lie at odd eighths of a pixel; i = 5 is column 1, row 1, at 0.375 of the pixel
      // both ways.
      for (int i = 0; i < kPointsPerSide * kPointsPerSide; i++) {
        const Light light = lightAt((x + (i % kPointsPerSide + 0.5f) / kPointsPerSide) / width,
                                    (y + (i / kPointsPerSide + 0.5f) / kPointsPerSide) / height);
        sum = {sum.red + light.red, sum.green + light.green, sum.blue + light.blue};
      }
      const auto mean = [](float value) {
        return uint8_t(value / (kPointsPerSide * kPointsPerSide));
      };
      picture.Fill(x, y, 1, 1, {mean(sum.red), mean(sum.green), mean(sum.blue)});
    }
  }
  return picture;
}

}  // namespace

Picture RoomFromCeiling(int width, int height) {
  return Paint(width, height, [=](float x, float y) -> Light {
    const float right = (2 * x - 1) * width / height;
    const float back = 2 * y - 1;
    const float distance = std::hypot(right, back);
    if (distance > 1) return {};
    // A point at the rim has distance 1, which gives 2 * 45 = 90 degrees from the axis, so the
    // circle shows half of all directions. No sample point lies exactly in the middle, where the
    // next line would divide by zero.
    const float angleFromAxis = 2 * std::asin(distance * std::sqrt(0.5f));
    const float scale = std::sin(angleFromAxis) / distance;
    return RoomColourAt(right * scale, back * scale, std::cos(angleFromAxis), kRoomHeight);
  });
}

Picture RoomAllAround(int width, int height) {
  return Paint(width, height, [](float x, float y) {
    constexpr auto kPi = static_cast<float>(M_PI);
    // The middle of the map looks at the green end wall, x = 0.75 at the yellow side wall, and y =
    // 0 straight up.
    const float longitude = (2 * x - 1) * kPi;
    const float latitude = (0.5f - y) * kPi;
    return RoomColourAt(std::sin(longitude) * std::cos(latitude),
                        -std::cos(longitude) * std::cos(latitude), -std::sin(latitude),
                        kRoomHeight / 2);
  });
}

}  // namespace test_support
