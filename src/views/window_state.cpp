#include "views/window_state.h"

#include <utility>

WindowState::WindowState() {
  lenses[0].radius = 1;
  for (dualMode = 1; dualMode >= 0; --dualMode) ResetPlaces();
  dualMode = 0;
}

const SubViewPlace* WindowState::Place(int subView, int layoutId) const {
  const ViewLayout* wanted = FindLayout(layoutId);
  const int count = wanted ? static_cast<int>(wanted->views.size()) : 0;
  return subView >= 0 && subView < count ? &places_[dualMode][layoutId][subView] : nullptr;
}

SubViewPlace* WindowState::Place(int subView) {
  return const_cast<SubViewPlace*>(std::as_const(*this).Place(subView));
}

Transform WindowState::Beginning(const SubView& view, int lensMode) const {
  if (lensMode == 1) return view.twoLenses;
  Transform place = view.oneLens;
  if (view.tilted) place.rotation.x = 90 - viewAngle / 2;
  return place;
}

void WindowState::ResetPlaces() {
  for (int id = 0; id <= kLastLayoutId; ++id) {
    const ViewLayout* each = FindLayout(id);
    for (size_t i = 0; each && i < each->views.size(); ++i) {
      places_[dualMode][id][i] = {Beginning(each->views[i], dualMode), {}};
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
