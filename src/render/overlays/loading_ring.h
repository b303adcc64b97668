// A ring, white to black around its circumference, so that it seems to run when it turns.
#pragma once

#include "base/clock.h"
#include "render/overlays/loading_indicator.h"

// It turns between StartAnimation and StopAnimation, or as its owner turns it with setRotate.
class ToursLoading : public LoadingIndicator {
 public:
  ToursLoading(float outerRadius, float innerRadius, float aspect);

  void StartAnimation() override;
  void StopAnimation() override { runs_ = false; }

  void setZoom(float zoom) { zoom_ = zoom - 4; }

 private:
  void LoadUniforms() override;

  bool runs_ = false;
  base::Clock::time_point started_;
};
