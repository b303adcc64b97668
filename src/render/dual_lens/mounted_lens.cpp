#include "render/dual_lens/mounted_lens.h"

#include <cmath>

MXMatrix4 SceneToLensRotation(const MountedLens& lens, int lensIndex) {
  const auto& [tilt, pan, mounted] = lens.angles;
  const float roll = std::abs(mounted);
  MXMatrix4 rotation;
  mxRotate(&rotation, pan, 0, 0, 1);
  mxRotate(&rotation, lensIndex == 0 ? -roll : roll, 0, 1, 0);
  mxRotate(&rotation, tilt, 1, 0, 0);
  if (lensIndex == 1) mxRotate(&rotation, 180, 0, 0, 1);
  return rotation;
}

Vector3<float> SceneDirectionAt(Vector2<float> point, const MountedLens& lens, int lensIndex) {
  Vector2<float> side{point.x - lens.centre.x, point.y - lens.centre.y};
  const float fromAxis = side.Length() / lens.radius * kLensHalfAngle * kDegree;
  side.Normalize();
  const float seen[] = {side.x * std::sin(fromAxis), std::cos(fromAxis),
                        side.y * std::sin(fromAxis)};
  const MXMatrix4 toLens = SceneToLensRotation(lens, lensIndex);
  const auto back = [&](const float(&row)[4]) {
    return row[0] * seen[0] + row[1] * seen[1] + row[2] * seen[2];
  };
  return {back(toLens.m[0]), back(toLens.m[1]), back(toLens.m[2])};
}
