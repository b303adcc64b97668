// Draws a window: the sub-views of its layout from one camera picture, and what lies over them.
#pragma once

#include <vector>

#include "render/dual_lens/stitched_view.h"
#include "render/effects/quad.h"
#include "render/fisheye_view.h"
#include "render/overlays/outline_frames.h"
#include "render/overlays/selection_box.h"
#include "views/window_state.h"

// Textures that lie over a window; 0 shows nothing. They stay their owners'.
struct WindowTexts {
  unsigned osd = 0;  // a strip of text at the top, 20 times as wide as high
  bool showOsd = true;
  unsigned recordMark = 0;  // in the upper right
  bool showRecordMark = false;
  unsigned info = 0;  // a line of text at the bottom, until the next picture
};

// All that a draw needs to know of a window: nothing of the window drawn before can get into it.
struct ViewPicture {
  WindowState window;
  gl::Picture picture;              // the camera's, or the logo
  uint64_t number = 0;              // another one for each picture
  StitchedMap* stitched = nullptr;  // the window's own; needed with two lenses
  WindowTexts texts;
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

  // A sub-view on its way into a layout heads for this vector instead of its own, until some window
  // has been drawn in that layout. What isn't there takes nothing.
  void TransformVertex(int layout, Vector3<float> value, bool set, Moved kind, int subView);

 private:
  struct Detour {
    int layout, subView;
    bool set;
    Moved kind;
    Vector3<float> value;
  };

  void DrawViews(const ViewPicture& view, const Viewport& viewport);
  void DrawLogo(const ViewPicture& view, const Viewport& viewport);
  void DrawOneLens(const ViewPicture& view, const Viewport& viewport);
  void DrawTwoLenses(const ViewPicture& view, const Viewport& viewport);
  void SetMorph(const WindowState& window, int subView);
  void DrawFrame(const WindowState& window, VertexType overview);
  void DrawTexts(const WindowTexts& texts, float aspect);

  VertexObject fisheye_;
  SphereStitchImp twoLenses_;
  SelectedBox selectionBox_;
  SixFrameDraw hemisphereFrame_;
  ExpandFrameDraw panoramaFrame_;
  NormalPlay osd_, recordMark_, info_;
  std::vector<Detour> detours_;
};
