#pragma once

#include <memory>
#include <vector>

#include "display_api.h"

// The distortion curve of a type of lens. Windows with the same type of lens should share one
// table, because SphereStitch2 builds a mesh for each table.
struct DistortionTable {
  std::vector<distortion_num> samples;  // sorted by x, the angle from the lens axis
  float rimRadius;  // radius of the lens circle, in the same unit as distortion_num::y
};
using SharedDistortion = std::shared_ptr<const DistortionTable>;
