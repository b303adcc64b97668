#pragma once

#include "render/projected_view.h"
#include "render/screen.h"

// Shows a map of all directions, 360 x 180 degrees, in any of the seven projections.
class sphere : public ProjectedView {
 public:
  sphere(float size, float aspect, SurfaceOwner* owner);
};

// Shows such a map on a whole sphere, seen from its centre.
class worldmap_sphere : public BaseScreen {
 public:
  worldmap_sphere(float size, float aspect, SurfaceOwner* owner);
};
