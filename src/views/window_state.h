// What a window shows and how: a plain value, without locks and without GL.
#pragma once

#include <array>

#include "render/dual_lens/distortion.h"
#include "render/dual_lens/mounted_lens.h"
#include "views/view_layouts.h"

// The present transforms of a sub-view. Set 0 places the view; of set 1 only position.x (turn of
// the picture) and scale.x (diameter of the cylinder) act.
using SubViewPlace = std::array<Transform, 2>;

enum class Moved { kPosition, kScale, kRotation };  // the page's numbers

// Null for a number that is none of them.
Vector3<float> Transform::*PartOf(Moved kind);

// A layout on its way to another one with as many sub-views. Until it is there, the old one counts.
struct Morph {
  static constexpr int kSteps = 60;  // one a tick
  int target = -1;                   // none under way
  int step = 0;
};

struct WindowState {
  WindowState();

  const ViewLayout* Layout() const { return FindLayout(layout); }
  // Of the present layout or of another one; null for a sub-view that it doesn't have.
  const SubViewPlace* Place(int subView) const { return Place(subView, layout); }
  const SubViewPlace* Place(int subView, int layoutId) const;
  SubViewPlace* Place(int subView);

  // One vector of a sub-view. What isn't there reads as zeros and takes nothing. Infinite numbers
  // aren't taken either: no view can be drawn with them.
  Vector3<float> Vector(Moved kind, bool set, int subView) const;
  void SetVector(Moved kind, Vector3<float> value, bool set, int subView);

  void SwitchLayout(int id, bool animate);
  bool Morphs() const { return morph.target >= 0; }
  void MoveMorph();

  // The result is how many times as wide as before its shape is.
  float SetSize(int newWidth, int newHeight);
  void ResetPlaces() { ResetPlaces(dualMode); }
  void SetViewAngle(float degrees);

  // Of the present layout.
  int SelectedSubView() const;
  void SelectSubView(int subView);

  bool TwoLenses() const { return dualMode == 1; }
  float Aspect() const { return height > 0 ? static_cast<float>(width) / height : 1; }
  bool HasPicture() const { return pictureWidth > 0 && pictureHeight > 0; }
  // Plain pictures are stretched to the window, which has this shape without one.
  float PictureAspect() const {
    return HasPicture() ? static_cast<float>(pictureWidth) / pictureHeight : Aspect();
  }

  int width = 0;  // of the window, in pixels
  int height = 0;
  int pictureWidth = 0;  // of the camera's picture, 0 without one
  int pictureHeight = 0;
  int layout = kPlainPicture;
  Morph morph;
  int dualMode = 0;  // 1: the camera has two lenses
  float viewAngle = 60;
  bool selected = false;
  bool grid = false;

  MountedLens lenses[2] = {};
  SharedDistortion distortion;
  int autoStitchMode = 0;

 private:
  using Places = std::array<std::array<SubViewPlace, kMaxSubViews>, kLastLayoutId + 1>;

  Transform Beginning(const SubView& view, int lensMode) const;
  void ResetPlaces(int lensMode);

  std::array<Places, 2> places_;  // for one lens, for two; by layout id and sub-view
  std::array<int, kLastLayoutId + 1> selectedSubViews_{};
};
