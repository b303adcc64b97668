// The objects that draw the windows of an embed. All windows share them. They belong to one GL
// context and have to be created again when the context is lost.
#pragma once

#include "render/effects/page_turn.h"
#include "views/image_file.h"
#include "views/window.h"

struct SharedSurfaces {
  explicit SharedSurfaces(float aspect)
      : multiView(aspect),
        loadingRing(0.15f, 0.1f, aspect),
        lensCircle(aspect),
        turningPage(2, aspect) {}

  WindowSurfaces GetWindowSurfaces() { return {multiView, loadingRing, lensCircle}; }

  VertexObjectImplV2 multiView;
  ToursLoading loadingRing;
  CircleFrame lensCircle;
  RotatePage turningPage;
  gl::Texture logo;
};
