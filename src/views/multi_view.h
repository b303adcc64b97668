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

// The texts that are drawn over a window's picture, as OpenGL textures. 0 means that there is no
// text. The code that sets a texture here must also delete it.
struct WindowTexts {
  unsigned osd = 0;  // a strip of text at the top, 20 times as wide as it is high
  bool showOsd = true;
  unsigned recordMark = 0;  // the recording mark in the upper right corner
  bool showRecordMark = false;
  unsigned info = 0;  // a line of text at the bottom, removed when the next picture arrives
};

// Everything that is needed to draw a window. It is passed completely for each redraw, so the
// settings of one window can't affect the next window.
struct WindowSnapshot {
  WindowState window;
  gl::Picture picture;         // the camera's picture, or the logo if there is none
  uint64_t pictureNumber = 0;  // changes with each new picture
  // Stores the joined pictures of both lenses, so that they aren't joined again for each draw. Must
  // not be null if the camera has two lenses.
  StitchedMap* stitchedMap = nullptr;
  WindowTexts texts;
};

struct Viewport {
  int x;
  int y;
  int width;
  int height;
};

// Draws the windows of an embed. There is one object of this class for all windows. Only the thread
// with the GL context may use it.
class VertexObjectImplV2 {
 public:
  explicit VertexObjectImplV2(float aspect);

  // Draws a window in this viewport, which remains OpenGL's current viewport afterwards.
  void Draw(const WindowSnapshot& snapshot, const Viewport& viewport);

  // When a window gradually changes to another layout, its sub-views move to the positions, scales
  // and rotations that they have in that layout. This function replaces one of these target values
  // with "value", for changes to "targetLayout". "inSecondTransform" selects the second of the
  // sub-view's two transforms; see SubViewTransforms. The replacement ends when any window has been
  // drawn in "targetLayout".
  void TransformVertex(int targetLayout, Vector3<float> value, bool inSecondTransform,
                       VectorKind kind, int subView);

 private:
  struct TransitionTarget {
    int layout, subView;
    bool inSecondTransform;
    VectorKind kind;
    Vector3<float> value;
  };

  void DrawSubViews(const WindowSnapshot& snapshot, const Viewport& viewport);
  void DrawLogo(const WindowSnapshot& snapshot, const Viewport& viewport);
  void DrawSingleLensPicture(const WindowSnapshot& snapshot, const Viewport& viewport);
  void DrawDualLensPicture(const WindowSnapshot& snapshot, const Viewport& viewport);
  void ApplyLayoutTransition(const WindowState& window, int subView);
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
