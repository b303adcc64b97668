// A loading indicator: a rotating ring whose colour changes from white to black along the ring.
#pragma once

#include "base/clock.h"
#include "render/overlays/loading_indicator.h"

// The ring rotates by itself between StartAnimation and StopAnimation. Otherwise setRotate sets its
// rotation.
class ToursLoading : public LoadingIndicator {
 public:
  ToursLoading(float outerRadius, float innerRadius, float aspect);

  void StartAnimation() override;
  void StopAnimation() override { isRunning_ = false; }

  void setZoom(float zoom) { zOffset_ = zoom - 4; }

 private:
  void UploadUniforms() override;

  bool isRunning_ = false;
  base::Clock::time_point started_;
};
