// Creates the drawables that all windows share, for tests.
#pragma once

#include "views/window.h"

struct ViewSurfaces {
  explicit ViewSurfaces(float aspect = 1) : multiView(aspect) {}
  WindowSurfaces ForWindows() { return {multiView, loadingRing, lensCircle}; }

  VertexObjectImplV2 multiView;
  ToursLoading loadingRing{0.15f, 0.1f, 1};
  CircleFrame lensCircle{1};
};
