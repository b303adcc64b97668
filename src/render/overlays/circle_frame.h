// A red circle over the plain camera picture. It marks the circle of a lens that is being
// calibrated.
#pragma once

#include "render/overlays/line_figure.h"

// The circle's position and radius are in units of half the picture's height. The position is
// measured from the picture's middle. The picture must fill the viewport, and `aspect` is its
// aspect ratio.
class CircleFrame : public LineFigure {
 public:
  explicit CircleFrame(float aspect);

  // Sets the circle's radius (not its diameter), in units of half the picture's height.
  void UpdateDiameter(float radius) { radius_ = radius; }

 private:
  void UploadTransform() override;

  float radius_ = 1;
};
