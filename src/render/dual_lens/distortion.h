#pragma once

#include <memory>
#include <vector>

#include "display_api.h"

// The distortion curve of a type of lens. Use the same table object in all windows that show this
// type of lens: SphereStitch2 builds and keeps one mesh for each table object.
struct DistortionTable {
  std::vector<distortion_num> samples;  // sorted by x, the angle from the lens axis
  float rimRadius;  // radius of the lens circle, in the same unit as distortion_num::y
};
using SharedDistortion = std::shared_ptr<const DistortionTable>;
