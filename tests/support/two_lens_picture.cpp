/*
 * Works backwards from the picture to the scene, one pixel at a time. A pixel inside the circle of
 * its half's lens becomes a direction in that lens's own axes, with an angle from the axis that
 * grows evenly with the distance from the circle's middle. The mounting angles then turn this
 * direction in the order pan, roll, tilt, and the scene's colour there fills the pixel.
 */
#include "test_gl/two_lens_picture.h"

#include <cmath>
#include <numbers>

namespace test_support {
namespace {

constexpr int kHeight = 256;
constexpr float kDegree = std::numbers::pi_v<float> / 180;

void RotateAxes(float& a, float& b, float degrees) {
  const float c = std::cos(degrees * kDegree);
  const float s = std::sin(degrees * kDegree);
  const float turned = a * c - b * s;
  // This needs the old a, so the new one waits in "turned".
  b = b * c + a * s;
  a = turned;
}

// Returns the scene's colour in a direction. x points to the right, y ahead and z up.
Colour SceneColourAt(float x, float y, float z) {
  const int level = z > 0 ? 255 : 127;
  // atan2(x, y) is the clockwise angle from straight ahead, so adding 180 counts from behind: left
  // (-1, 0) gives -90 + 180 = 90, which is green. The % 4 below turns 360 back into red.
  const float fromBehind = std::atan2(x, y) / kDegree + 180;
  switch (static_cast<int>(fromBehind / 90) % 4) {
    case 0:
      return {static_cast<uint8_t>(level), 0, 0};
    case 1:
      return {0, static_cast<uint8_t>(level), 0};
    case 2:
      return {0, 0, static_cast<uint8_t>(level)};
    default:
      return {static_cast<uint8_t>(level), static_cast<uint8_t>(level), 0};
  }
}

}  // namespace

Picture TwoLensPicture(const TestLens (&lenses)[2]) {
  constexpr float kUnit = kHeight / 2.0f;
  Picture picture(2 * kHeight, kHeight);
  for (int row = 0; row < picture.height; row++) {
    for (int column = 0; column < picture.width; column++) {
      const bool isBackLens = column >= kHeight;
      const TestLens& lens = lenses[isBackLens];
      const float right = (column + 0.5f - 2 * kUnit) / kUnit - lens.x;
      const float up = (kUnit - row - 0.5f) / kUnit - lens.y;
      const float distance = std::hypot(right, up) / lens.radius;
      if (distance >= 1) continue;
      const float angleFromAxis = distance * kTestLensHalfAngle * kDegree;
      const float direction = std::atan2(up, right);
      float x = std::sin(angleFromAxis) * std::cos(direction);
      float y = std::cos(angleFromAxis);
      float z = std::sin(angleFromAxis) * std::sin(direction);
      RotateAxes(x, y, lens.pan);
      RotateAxes(x, z, isBackLens ? -std::abs(lens.roll) : std::abs(lens.roll));
      RotateAxes(y, z, lens.tilt);
      // The back lens looks the opposite way, which is half a turn about z.
      picture.Fill(column, row, 1, 1,
                   isBackLens ? SceneColourAt(-x, -y, z) : SceneColourAt(x, y, z));
    }
  }
  return picture;
}

}  // namespace test_support
