// Shows a map of all directions: an equirectangular picture, 360 degrees wide and 180 degrees high.
#pragma once

#include "render/projected_view.h"
#include "render/screen.h"

// Shows an equirectangular picture in any of the seven projections.
class sphere : public ProjectedView {
 public:
  sphere(float size, float aspect);
};

// Shows an equirectangular picture on the inside of a sphere, seen from the sphere's centre. Uses
// the window's field of view, or 90 degrees if no window is set.
class worldmap_sphere : public BaseScreen {
 public:
  worldmap_sphere(float size, float aspect);

  // Moves the eye along the viewing direction. At 4 it is in the sphere's centre; smaller values
  // move it back.
  void setZoom(float zoom) { zOffset_ = zoom - 4; }

 private:
  void UploadTransform() override;
};
