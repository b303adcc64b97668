#include "display/cruise.h"

#include "display/render_state.h"

namespace {

// Rotates the view sideways to the given angle, then to the opposite angle, and so on until the
// window's animations are stopped.
void SwingLeftAndRight(GLES_STRUCT& state, int window, float degrees) {
  const auto view = state.FindWindow(window);
  const Vector3<float> now = view->GetTransformVector(VectorKind::kRotation, false, 0);
  view->StartAnimation({.end = {now.x, degrees, now.z}, .steps = 1000, .onEnd = [=, &state] {
                          SwingLeftAndRight(state, window, -degrees);
                        }});
}

}  // namespace

void StartViewCruise(GLES_STRUCT& state, int window, int speed) {
  const auto view = state.FindWindow(window);
  const ViewLayout* layout = FindLayout(view->GetScreenMode());
  if (!layout || layout->cruiseStyle == CruiseStyle::kNone) return;
  const int installMode = state.InstallMode(window);
  const bool onCeiling = installMode == kOnCeiling;
  const auto degrees = static_cast<float>(speed * 0.05);
  const auto shift = static_cast<float>(speed * 0.003);
  // Starts an endless animation that changes the position or rotation of a sub-view by the same
  // amount at every tick.
  const auto startContinuousMove = [&](int subView, VectorKind kind, bool set,
                                       const Vector3<float>& amount) {
    view->StartAnimation({.kind = kind,
                          .set = set,
                          .subView = subView,
                          .end = amount,
                          .steps = 1,
                          .continuous = true});
  };
  const auto startPanning = [&](int subView) {
    startContinuousMove(subView, VectorKind::kRotation, false, {0, degrees, 0});
  };

  // If the camera is on a wall, stop only the animation that rotates the view, because it would
  // override the cruise. The window's other animations continue.
  if (layout->cruiseStyle == CruiseStyle::kHemisphere && !onCeiling) {
    if (installMode > 0) view->ClearAnimation(VectorKind::kRotation, 0);
    if (installMode == kOnWall) SwingLeftAndRight(state, window, 45);
    if (installMode == kOnWall2) startPanning(0);
    return;
  }
  view->ClearAnimation();
  if (layout->cruiseStyle == CruiseStyle::kSlide) {
    for (int i = 0; i < std::ssize(layout->views); ++i) {
      startContinuousMove(i, VectorKind::kPosition, true, {shift, 0, 0});
    }
    return;
  }
  for (int i = 0; i < layout->rotatableCount; ++i) {
    // For a camera on the ceiling, the lens axis is vertical, so the view rotates around it.
    onCeiling ? startContinuousMove(i, VectorKind::kRotation, false, {0, 0, degrees})
              : startPanning(i);
  }
}
