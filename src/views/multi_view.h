// Draws the sub-views of a window's layout from one camera picture.
#pragma once

#include "render/dual_lens/stitched_view.h"
#include "render/fisheye_view.h"
#include "render/overlays/outline_frames.h"
#include "render/overlays/selection_box.h"
#include "views/window_state.h"

// All that a draw needs to know of a window: nothing of the window drawn before can get into it.
struct ViewPicture {
  WindowState window;
  unsigned texture = 0;  // the camera's picture, or the logo
  uint64_t number = 0;              // another one for each picture
  StitchedMap* stitched = nullptr;  // the window's own; needed with two lenses
};

struct Viewport {
  int x;
  int y;
  int width;
  int height;
};

// One for all windows of an embed. It belongs to the thread that has the GL context.
class VertexObjectImplV2 {
 public:
  explicit VertexObjectImplV2(float aspect);

  // Into this part of the surface. The viewport is left as it is given.
  void Draw(const ViewPicture& view, const Viewport& viewport);

 private:
  void DrawLogo(const ViewPicture& view, const Viewport& viewport);
  void DrawOneLens(const ViewPicture& view, const Viewport& viewport);
  void DrawTwoLenses(const ViewPicture& view, const Viewport& viewport);
  void DrawFrame(const WindowState& window, VertexType overview);

  VertexObject fisheye_;
  SphereStitchImp twoLenses_;
  SelectedBox selectionBox_;
  SixFrameDraw hemisphereFrame_;
  ExpandFrameDraw panoramaFrame_;
};
