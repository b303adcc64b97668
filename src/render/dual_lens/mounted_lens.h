// One lens of a camera that has two.
#pragma once

#include "render/gl/matrix.h"
#include "render/gl/vector.h"

// Its circle in the picture, in units of half the picture's height from the middle of the picture,
// y up, and how it is mounted, in degrees.
struct MountedLens {
  Vector2<float> centre;
  float radius;
  Vector3<float> angles;

  friend bool operator==(const MountedLens&, const MountedLens&) = default;
};

// What such a lens sees, from its axis, in degrees.
constexpr float kLensView = 97.5f;

// From directions of the scene (x to the right, y ahead, z up) to those of a lens, which looks along
// y. Lens 0 looks ahead, lens 1 back.
MXMatrix4 ToLens(const MountedLens& lens, int number);

// What the lens shows at a point of the picture, in the unit of its centre, as a direction of the
// scene.
Vector3<float> DirectionAt(Vector2<float> point, const MountedLens& lens, int number);
