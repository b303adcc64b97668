#pragma once

#include <memory>
#include <vector>

#include "display_api.h"

// The curve of one kind of lens. Windows share it, and a surface keeps the mesh that it has made
// for it: give the same table for the same lens.
struct DistortionTable {
  std::vector<distortion_num> samples;  // by increasing x
  float key;                            // image radius of the circle's rim
};
using SharedDistortion = std::shared_ptr<const DistortionTable>;
