#pragma once

#include "render/gl/vector.h"

// One lens of a camera that has two: its circle in the picture, in units of half the picture's
// height from the middle of the picture, y up, and how it is mounted, in degrees.
struct MountedLens {
  Vector2<float> centre;
  float radius;
  Vector3<float> angles;

  friend bool operator==(const MountedLens&, const MountedLens&) = default;
};
