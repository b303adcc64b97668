// What a camera with two lenses, back to back, makes of a horizon of four colours: red, green, blue
// and yellow from the back around; bright above the horizon, dark below.
#pragma once

#include "test_support/test_video.h"

namespace test_support {

// The circle in units of half the picture's height from its middle, y up; how the lens is mounted,
// in degrees.
struct TestLens {
  float x, y, radius;
  float tilt, pan, roll;
};

constexpr TestLens kLevelLenses[2] = {{-1, 0, 0.9375f, 0, 0, -90}, {1, 0, 0.9375f, 0, 0, -90}};

constexpr float kTestLensView = 97.5f;  // degrees that each lens sees from its axis

// 512 x 256 pixels.
Picture TwoLensPicture(const TestLens (&lenses)[2] = kLevelLenses);

}  // namespace test_support
