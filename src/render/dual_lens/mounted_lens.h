// Describes a lens of a camera with two fisheye lenses.
#pragma once

#include "render/gl/matrix.h"
#include "render/gl/vector.h"

// The position of a lens's circle in the picture, and the way the lens is mounted in the camera.
struct MountedLens {
  // The circle's centre and radius, in units of half the picture's height. The centre is measured
  // from the middle of the picture, with y pointing up.
  Vector2<float> centre;
  float radius;
  Vector3<float> angles;  // tilt, pan and roll of the lens, in degrees

  friend bool operator==(const MountedLens&, const MountedLens&) = default;
};

// The largest angle from the lens axis that a lens sees, in degrees.
constexpr float kLensHalfAngle = 97.5f;

// Returns the rotation that converts a direction of the scene to a direction relative to the lens.
// In the scene, x points to the right, y ahead and z up. The lens looks along its own y axis. Lens
// 0 looks ahead, lens 1 back.
MXMatrix4 SceneToLensRotation(const MountedLens& lens, int lensIndex);

// Returns the direction in the scene that the lens shows at a point of the picture. The point has
// the same unit and origin as MountedLens::centre.
Vector3<float> SceneDirectionAt(Vector2<float> point, const MountedLens& lens, int lensIndex);
