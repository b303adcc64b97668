// Views of a map of all directions, 360 x 180 degrees.
#pragma once

#include "render/projected_view.h"
#include "render/screen.h"

// In any of the seven projections.
class sphere : public ProjectedView {
 public:
  sphere(float size, float aspect);
};

// On a whole sphere, seen from its centre. Without an owner it sees 90 degrees.
class worldmap_sphere : public BaseScreen {
 public:
  worldmap_sphere(float size, float aspect);

  // 4 is the centre.
  void setZoom(float zoom) { zoom_ = zoom - 4; }

 private:
  void LoadTransform() override;
};
