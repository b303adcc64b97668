// A red circle over a plain picture: one lens that is being calibrated.
#pragma once

#include "render/overlays/line_figure.h"

// Its place and its radius are in units of half the picture's height, from the picture's middle; its
// aspect is that of the picture, which fills the viewport.
class CircleFrame : public LineFigure {
 public:
  explicit CircleFrame(float aspect);

  void UpdateDiameter(float radius) { radius_ = radius; }

 private:
  void LoadTransform() override;

  float radius_ = 1;
};
