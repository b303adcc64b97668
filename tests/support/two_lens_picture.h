// A test picture of a camera with two lenses that look in opposite directions. The scene around the
// camera has four coloured quarters. Clockwise from straight behind the camera, they are red,
// green, blue and yellow. The colours are bright above the horizon and dark below it.
#pragma once

#include "test_support/test_video.h"

namespace test_support {

// The position and radius of a lens's circle in the picture, and the angles at which the lens is
// mounted. The circle is in units of half the picture's height, from the picture's middle, with y
// pointing up. The angles are in degrees.
struct TestLens {
  float x, y, radius;
  float tilt, pan, roll;
};

constexpr TestLens kLevelLenses[2] = {{-1, 0, 0.9375f, 0, 0, -90}, {1, 0, 0.9375f, 0, 0, -90}};

constexpr float kTestLensHalfAngle = 97.5f;  // how far a lens sees from its axis, in degrees

// Returns a picture of the scene as a camera with these lenses sees it. The left half contains the
// circle of the front lens, and the right half that of the back lens. The size is 512 x 256 pixels.
Picture TwoLensPicture(const TestLens (&lenses)[2] = kLevelLenses);

}  // namespace test_support
