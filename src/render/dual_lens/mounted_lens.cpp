#include "render/dual_lens/mounted_lens.h"

#include <cmath>

MXMatrix4 ToLens(const MountedLens& lens, int number) {
  const auto& [tilt, pan, mounted] = lens.angles;
  const float roll = std::abs(mounted);
  MXMatrix4 rotation;
  mxRotate(&rotation, pan, 0, 0, 1);
  mxRotate(&rotation, number == 0 ? -roll : roll, 0, 1, 0);
  mxRotate(&rotation, tilt, 1, 0, 0);
  if (number == 1) mxRotate(&rotation, 180, 0, 0, 1);
  return rotation;
}
