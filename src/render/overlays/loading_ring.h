#pragma once

#include "render/parametric_surface.h"

// A ring, white to black around its circumference: it seems to run when it is turned about z.
class ToursLoading : public ParametricSurface {
 public:
  ToursLoading(float outerRadius, float innerRadius, float aspect);
};
