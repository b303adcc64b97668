#pragma once

#include <memory>
#include <vector>

#include "display_api.h"

// The distortion curve of a type of lens. Use the same table object in all windows that show this
// type of lens: SphereStitch2 builds a mesh for each table object and keeps it.
struct DistortionTable {
  std::vector<distortion_num> samples;  // sorted by increasing x
  float rimRadius;                      // the value of y at the edge of the lens circle
};
using SharedDistortion = std::shared_ptr<const DistortionTable>;
