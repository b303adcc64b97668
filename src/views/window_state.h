// The state of a window: its layout, its sub-views' transforms and its other display options. This
// is a plain value that can be copied. It uses neither locks nor OpenGL.
#pragma once

#include <array>

#include "render/dual_lens/distortion.h"
#include "render/dual_lens/mounted_lens.h"
#include "views/view_layouts.h"

// The two transforms of a sub-view. The first one moves, scales and rotates the view. Only two
// values of the second one are used: position.x rotates the picture within the view, and scale.x is
// the diameter of a cylinder or cone.
using SubViewTransforms = std::array<Transform, 2>;

// The vectors of a transform. Web pages send these values as numbers, so their order must not
// change.
enum class VectorKind { kPosition, kScale, kRotation };

// Returns a pointer to the member of Transform that stores this vector, or null if "kind" is out of
// range.
Vector3<float> Transform::*GetTransformMemberPointer(VectorKind kind);

// A gradual change to another layout with the same number of sub-views. Until the change is
// complete, WindowState::layout is still the old layout.
struct LayoutTransition {
  static constexpr int kSteps = 60;  // one step per animation tick
  int target = -1;                   // id of the new layout; -1 while the layout isn't changing
  int step = 0;
};

struct WindowState {
  WindowState();

  const ViewLayout* Layout() const { return FindLayout(layout); }
  // Returns the transforms of a sub-view, in the current layout or in the given layout. Returns
  // null if the layout has no such sub-view.
  const SubViewTransforms* TransformsOf(int subView) const { return TransformsOf(subView, layout); }
  const SubViewTransforms* TransformsOf(int subView, int layoutId) const;
  SubViewTransforms* TransformsOf(int subView);

  // Return and set the position, scale or rotation in one of a sub-view's two transforms. If it
  // doesn't exist, the first function returns zeros and the second one does nothing. Infinite
  // numbers and NaN are ignored.
  Vector3<float> GetTransformVector(VectorKind kind, bool inSecondTransform, int subView) const;
  void SetTransformVector(VectorKind kind, Vector3<float> value, bool inSecondTransform,
                          int subView);

  // Changes to another layout. If "animate" is true, the change is gradual where possible: for
  // cameras with one lens, between visible layouts with the same number of sub-views.
  void SwitchLayout(int id, bool animate);
  bool IsChangingLayout() const { return transition.target >= 0; }
  void AdvanceLayoutTransition();

  // Sets the window's size in pixels. Returns the new aspect ratio (width over height) divided by
  // the old one.
  float SetSize(int newWidth, int newHeight);
  void ResetTransforms() { ResetTransforms(dualMode); }
  void SetViewAngle(float degrees);

  // Return and set the selected sub-view of the current layout. Each layout has its own selected
  // sub-view, which is kept while the window shows another layout.
  int SelectedSubView() const;
  void SelectSubView(int subView);

  bool HasTwoLenses() const { return dualMode == 1; }
  float AspectRatio() const { return height > 0 ? static_cast<float>(width) / height : 1; }
  bool HasPicture() const { return pictureWidth > 0 && pictureHeight > 0; }
  // Returns the width of the camera's picture divided by its height. Without a picture, returns the
  // window's aspect ratio.
  float PictureAspectRatio() const {
    return HasPicture() ? static_cast<float>(pictureWidth) / pictureHeight : AspectRatio();
  }

  int width = 0;  // size of the window in pixels
  int height = 0;
  int pictureWidth = 0;  // size of the camera's picture in pixels, 0 if there is none
  int pictureHeight = 0;
  int layout = kPlainPicture;
  LayoutTransition transition;
  int dualMode = 0;  // 1 if the camera has two lenses, else 0
  float viewAngle = 60;
  bool selected = false;
  bool grid = false;

  MountedLens lenses[2] = {};
  SharedDistortion distortion;
  int autoStitchMode = 0;

 private:
  using LayoutTransforms =
      std::array<std::array<SubViewTransforms, kMaxSubViews>, kLastLayoutId + 1>;

  Transform InitialTransform(const SubView& view, int hasTwoLenses) const;
  void ResetTransforms(int hasTwoLenses);

  std::array<LayoutTransforms, 2> transforms_;  // indexed by dualMode, layout id and sub-view
  std::array<int, kLastLayoutId + 1> selectedSubViews_{};
};
