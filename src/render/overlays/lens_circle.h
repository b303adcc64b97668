#pragma once

#include "render/overlays/line_figure.h"

// A red circle, one lens of a picture that is being calibrated. It is placed with SetPosition, in
// units of half the picture's height from its centre; its aspect is that of the picture, which fills
// the viewport.
class CircleFrame : public LineFigure {
 public:
  explicit CircleFrame(float aspect);

  void UpdateDiameter(float radius) { SetScale({radius, radius, 1}, false, 0); }
};
