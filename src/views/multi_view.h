// Draws a window: the sub-views of its layout, which all show the same camera picture, and the
// texts on top of them.
#pragma once

#include <vector>

#include "render/dual_lens/stitched_view.h"
#include "render/effects/quad.h"
#include "render/fisheye_view.h"
#include "render/overlays/outline_frames.h"
#include "render/overlays/selection_box.h"
#include "views/window_state.h"

// Textures with texts that are drawn over a window's picture. A texture of 0 isn't drawn. The code
// that sets a texture also deletes it.
struct WindowTexts {
  unsigned osd = 0;  // a strip of text at the top, 20 times as wide as it is high
  bool showOsd = true;
  unsigned recordMark = 0;  // the recording mark in the upper right corner
  bool showRecordMark = false;
  unsigned info = 0;  // a line of text at the bottom, removed when the next picture arrives
};

// Everything that is needed to draw a window. Since each draw gets a complete snapshot, nothing
// from the previously drawn window can appear in this one.
struct WindowSnapshot {
  WindowState window;
  gl::Picture picture;                 // the camera's picture, or the logo if there is none
  uint64_t pictureNumber = 0;          // different for each picture
  StitchedMap* stitchedMap = nullptr;  // the window's map; required if the camera has two lenses
  WindowTexts texts;
};

struct Viewport {
  int x;
  int y;
  int width;
  int height;
};

// Draws the windows of an embed, one after another. All of them share this object. Only the thread
// that owns the GL context may use it.
class VertexObjectImplV2 {
 public:
  explicit VertexObjectImplV2(float aspect);

  // Draws a window into this part of the surface. Leaves the GL viewport set to this part.
  void Draw(const WindowSnapshot& snapshot, const Viewport& viewport);

  // Sets a vector toward which a sub-view moves while a window gradually changes to this layout. It
  // replaces the vector that the sub-view has in the layout, until any window has been drawn in
  // that layout. Does nothing if the layout, the sub-view or the kind doesn't exist.
  void TransformVertex(int layout, Vector3<float> value, bool secondSet, VectorKind kind,
                       int subView);

 private:
  struct TransitionTarget {
    int layout, subView;
    bool secondSet;
    VectorKind kind;
    Vector3<float> value;
  };

  void DrawSubViews(const WindowSnapshot& snapshot, const Viewport& viewport);
  void DrawLogo(const WindowSnapshot& snapshot, const Viewport& viewport);
  void DrawOneLensCamera(const WindowSnapshot& snapshot, const Viewport& viewport);
  void DrawTwoLensCamera(const WindowSnapshot& snapshot, const Viewport& viewport);
  void SetLayoutTransition(const WindowState& window, int subView);
  void DrawOutlineOnOverview(const WindowState& window, VertexType overviewType);
  void DrawTexts(const WindowTexts& texts, float aspect);

  VertexObject fisheye_;
  SphereStitchImp twoLenses_;
  SelectedBox selectionBox_;
  SixFrameDraw hemisphereFrame_;
  ExpandFrameDraw panoramaFrame_;
  NormalPlay osd_, recordMark_, info_;
  std::vector<TransitionTarget> transitionTargets_;
};
