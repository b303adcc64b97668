#pragma once

#include "base/clock.h"
#include "render/parametric_surface.h"

// A ring, white to black around its circumference, so that it seems to run when it turns. It turns
// between StartAnimation and StopAnimation, or as its owner turns it with setRotate.
class ToursLoading : public ParametricSurface {
 public:
  ToursLoading(float outerRadius, float innerRadius, float aspect);

  void StartAnimation(int) override;
  void StopAnimation(int) override { runs_ = false; }

 private:
  void LoadUniforms() override;

  bool runs_ = false;
  base::Clock::time_point started_;
};
