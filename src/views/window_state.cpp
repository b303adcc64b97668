/*
 * Stores transforms separately for each lens count, layout and sub-view, so switching the layout
 * keeps the transforms of the old one. Single vectors are read and written through TransformsOf,
 * which checks the sub-view's index before it is used in the array. A gradual layout change only
 * records its target; repeated calls of AdvanceLayoutTransition count its steps and then make the
 * switch.
 */
#include "views/window_state.h"

#include <cmath>
#include <utility>

Vector3<float> Transform::*GetTransformMemberPointer(VectorKind kind) {
  switch (kind) {
    case VectorKind::kPosition:
      return &Transform::position;
    case VectorKind::kScale:
      return &Transform::scale;
    case VectorKind::kRotation:
      return &Transform::rotation;
  }
  return nullptr;
}

WindowState::WindowState() {
  lenses[0].radius = 1;
  // Both sets are filled, because dualMode only selects between them.
  for (const int hasTwoLenses : {0, 1}) ResetTransforms(hasTwoLenses);
}

void WindowState::SwitchLayout(int id, bool animate) {
  const ViewLayout* from = Layout();
  const ViewLayout* to = FindLayout(id);
  const bool alike = from && to && from != to && from->isDrawn && to->isDrawn &&
                     from->views.size() == to->views.size();
  if (animate && alike && !HasTwoLenses()) {
    transition = {id};
  } else {
    // An immediate switch also ends a gradual change that is still running, so a later tick can't
    // bring in its target.
    transition = {};
    layout = id;
  }
}

void WindowState::AdvanceLayoutTransition() {
  // The 60th call reaches kSteps. SwitchLayout then stores the target as the layout and clears the
  // transition.
  if (IsChangingLayout() && ++transition.step == LayoutTransition::kSteps)
    SwitchLayout(transition.target, false);
}

const SubViewTransforms* WindowState::TransformsOf(int subView, int layoutId) const {
  const ViewLayout* wanted = FindLayout(layoutId);
  const int count = wanted ? static_cast<int>(wanted->views.size()) : 0;
  return subView >= 0 && subView < count ? &transforms_[dualMode][layoutId][subView] : nullptr;
}

SubViewTransforms* WindowState::TransformsOf(int subView) {
  return const_cast<SubViewTransforms*>(std::as_const(*this).TransformsOf(subView));
}

Vector3<float> WindowState::GetTransformVector(VectorKind kind, bool inSecondTransform,
                                               int subView) const {
  const SubViewTransforms* transforms = TransformsOf(subView);
  const auto member = GetTransformMemberPointer(kind);
  return transforms && member ? (*transforms)[inSecondTransform].*member : Vector3<float>{};
}

void WindowState::SetTransformVector(VectorKind kind, Vector3<float> value, bool inSecondTransform,
                                     int subView) {
  SubViewTransforms* transforms = TransformsOf(subView);
  const auto member = GetTransformMemberPointer(kind);
  const bool isFinite = std::isfinite(value.x) && std::isfinite(value.y) && std::isfinite(value.z);
  if (transforms && member && isFinite) (*transforms)[inSecondTransform].*member = value;
}

Transform WindowState::InitialTransform(const SubView& view, int hasTwoLenses) const {
  if (hasTwoLenses == 1) return view.twoLensTransform;
  Transform transform = view.oneLensTransform;
  // The tilt plus half the view angle is 90 degrees: an angle of 60 gives a tilt of 60, an angle
  // of 90 gives 45.
  if (view.isTilted) transform.rotation.x = 90 - viewAngle / 2;
  return transform;
}

float WindowState::SetSize(int newWidth, int newHeight) {
  if (newWidth <= 0 || newHeight <= 0) return 1;
  const float aspect = static_cast<float>(newWidth) / newHeight;
  // Must be computed before width and height are overwritten, since AspectRatio reads them. From
  // 800 x 400 to 400 x 400 the ratio falls from 2 to 1, so stretch is 0.5 and a position.x of 0.6
  // becomes 0.3.
  const float stretch = width > 0 ? aspect / AspectRatio() : 1;
  // The position of an enlarged picture is in units of half the window's height. Change x in
  // proportion to the aspect ratio, so that the window still shows the same part of the picture.
  for (LayoutTransforms& places : transforms_) places[kPlainPicture][0][0].position.x *= stretch;
  width = newWidth;
  height = newHeight;
  return stretch;
}

void WindowState::ResetTransforms(int hasTwoLenses) {
  for (int id = 0; id <= kLastLayoutId; ++id) {
    const ViewLayout* each = FindLayout(id);
    for (size_t i = 0; each && i < each->views.size(); ++i) {
      transforms_[hasTwoLenses][id][i] = {InitialTransform(each->views[i], hasTwoLenses), {}};
    }
  }
}

void WindowState::SetViewAngle(float degrees) {
  viewAngle = degrees;
  for (int id = 0; id <= kLastLayoutId; ++id) {
    const ViewLayout* each = FindLayout(id);
    for (size_t i = 0; each && i < each->views.size(); ++i) {
      const SubView& view = each->views[i];
      // Replaces the whole rotation, so earlier changes to a tilted view's rotation are lost,
      // while its position and scale stay.
      if (view.isTilted) transforms_[0][id][i][0].rotation = InitialTransform(view, 0).rotation;
    }
  }
}

int WindowState::SelectedSubView() const {
  return selectedSubViews_[layout];
}

void WindowState::SelectSubView(int subView) {
  selectedSubViews_[layout] = subView;
}
