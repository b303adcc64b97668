#include "views/window_state.h"

#include <cmath>
#include <utility>

Vector3<float> Transform::*PartOf(Moved kind) {
  switch (kind) {
    case Moved::kPosition:
      return &Transform::position;
    case Moved::kScale:
      return &Transform::scale;
    case Moved::kRotation:
      return &Transform::rotation;
  }
  return nullptr;
}

WindowState::WindowState() {
  lenses[0].radius = 1;
  for (const int lensMode : {0, 1}) ResetPlaces(lensMode);
}

void WindowState::SwitchLayout(int id, bool animate) {
  const ViewLayout* from = Layout();
  const ViewLayout* to = FindLayout(id);
  const bool alike = from && to && from != to && from->drawn && to->drawn &&
                     from->views.size() == to->views.size();
  if (animate && alike && !TwoLenses()) {
    morph = {id};
  } else {
    morph = {};
    layout = id;
  }
}

void WindowState::MoveMorph() {
  if (Morphs() && ++morph.step == Morph::kSteps) SwitchLayout(morph.target, false);
}

const SubViewPlace* WindowState::Place(int subView, int layoutId) const {
  const ViewLayout* wanted = FindLayout(layoutId);
  const int count = wanted ? static_cast<int>(wanted->views.size()) : 0;
  return subView >= 0 && subView < count ? &places_[dualMode][layoutId][subView] : nullptr;
}

SubViewPlace* WindowState::Place(int subView) {
  return const_cast<SubViewPlace*>(std::as_const(*this).Place(subView));
}

Vector3<float> WindowState::Vector(Moved kind, bool set, int subView) const {
  const SubViewPlace* place = Place(subView);
  const auto part = PartOf(kind);
  return place && part ? (*place)[set].*part : Vector3<float>{};
}

void WindowState::SetVector(Moved kind, Vector3<float> value, bool set, int subView) {
  SubViewPlace* place = Place(subView);
  const auto part = PartOf(kind);
  const bool isFinite = std::isfinite(value.x) && std::isfinite(value.y) && std::isfinite(value.z);
  if (place && part && isFinite) (*place)[set].*part = value;
}

Transform WindowState::Beginning(const SubView& view, int lensMode) const {
  if (lensMode == 1) return view.twoLenses;
  Transform place = view.oneLens;
  if (view.tilted) place.rotation.x = 90 - viewAngle / 2;
  return place;
}

float WindowState::SetSize(int newWidth, int newHeight) {
  if (newWidth <= 0 || newHeight <= 0) return 1;
  const float aspect = static_cast<float>(newWidth) / newHeight;
  const float stretch = width > 0 ? aspect / Aspect() : 1;
  // Positions are in units of half the window's height. Adapt the position to the window's new
  // shape, so that an enlarged plain picture still shows the same part.
  for (Places& places : places_) places[kPlainPicture][0][0].position.x *= stretch;
  width = newWidth;
  height = newHeight;
  return stretch;
}

void WindowState::ResetPlaces(int lensMode) {
  for (int id = 0; id <= kLastLayoutId; ++id) {
    const ViewLayout* each = FindLayout(id);
    for (size_t i = 0; each && i < each->views.size(); ++i) {
      places_[lensMode][id][i] = {Beginning(each->views[i], lensMode), {}};
    }
  }
}

void WindowState::SetViewAngle(float degrees) {
  viewAngle = degrees;
  for (int id = 0; id <= kLastLayoutId; ++id) {
    const ViewLayout* each = FindLayout(id);
    for (size_t i = 0; each && i < each->views.size(); ++i) {
      const SubView& view = each->views[i];
      if (view.tilted) places_[0][id][i][0].rotation = Beginning(view, 0).rotation;
    }
  }
}

int WindowState::SelectedSubView() const {
  return selectedSubViews_[layout];
}

void WindowState::SelectSubView(int subView) {
  selectedSubViews_[layout] = subView;
}
