#pragma once

#include "render/projected_view.h"

// Shows a map of all directions, 360 x 180 degrees, in any of the seven projections.
class sphere : public ProjectedView {
 public:
  sphere(float size, float aspect, SurfaceOwner* owner);
};

// Shows such a map on a whole sphere, seen from its centre. A scale narrows the field of view.
class worldmap_sphere : public ParametricSurface {
 public:
  worldmap_sphere(float size, float aspect, SurfaceOwner* owner);

 private:
  void LoadTransform() override;
};
