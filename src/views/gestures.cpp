#include "views/gestures.h"

#include <algorithm>
#include <cmath>

#include "views/steering.h"

namespace {

// How long the animations after a drag take, in ticks of 10 ms.
constexpr int kFlingTicks = 100;
constexpr int kSpinTicks = 75;
constexpr int kSnapTicks = 33;

// How far a view can be dragged beyond its limits, in degrees. When the mouse button is released,
// the view springs back.
constexpr float kPitchOvershoot = 10;
constexpr float kYawOvershoot = 20;

// The smallest and the largest diameter of a cylinder or cone. With the smallest, the complete
// shape is visible. With the largest, the visible part looks flat.
constexpr float kRoundDiameter = 1;
constexpr float kFlatDiameter = 6;

Vector3<float> UniformScale(float value) {
  return {value, value, value};
}

}  // namespace

DragStyle Gestures::DragStyleFor(int cameraInstallMode) const {
  const ViewLayout* layout = window_.Layout();
  if (!layout) return DragStyle::kNone;
  if (layout->HasSelectableSubViews()) {
    const int pressed = pressedSubView_;
    if (pressed < 0 || pressed >= std::ssize(layout->views)) return DragStyle::kNone;
    if (layout->views[pressed].type == VERTEX_TYPE_PANORAMA) return DragStyle::kPanorama;
  }
  switch (layout->dragStyle) {
    case DragStyle::kCeiling:
    case DragStyle::kTilted:
    case DragStyle::kSmallView: {
      if (window_.HasTwoLenses()) return DragStyle::kFree;
      const bool onWall = cameraInstallMode != 0 && layout->views.size() == 1;
      return onWall ? DragStyle::kWall : layout->dragStyle;
    }
    default:
      return layout->dragStyle;
  }
}

int Gestures::SubViewToMove() const {
  return std::max(pressedSubView_, 0);
}

// Returns the index of the sub-view at a point of the window. Returns -1 on an overview, and in
// layouts whose sub-views can't be selected.
int Gestures::SubViewAt(int x, int y) const {
  const ViewLayout* layout = window_.Layout();
  if (!layout || !layout->HasSelectableSubViews()) return -1;
  const auto twelfth = [](int at, int size) {
    return size > 0 ? std::clamp(at, 0, size - 1) * 12 / size : 0;
  };
  const int column = twelfth(x, window_.width);
  const int row = 11 - twelfth(y, window_.height);
  const auto containsPoint = [&](const SubView& view) {
    const TwelfthRect& rect = view.rect;
    return column >= rect.x && column < rect.x + rect.width && row >= rect.y &&
           row < rect.y + rect.height;
  };
  const auto found = std::ranges::find_if(layout->views, containsPoint);
  if (found == layout->views.end() || found->isOverview) return -1;
  return static_cast<int>(found - layout->views.begin());
}

// Returns how far the view can be rotated until its edge reaches the edge of the picture. If the
// view shows more than the complete picture, the limits are 0, so the view returns to the middle
// after each drag.
Gestures::Limits Gestures::RotationLimits(DragStyle style, const Transform& view) const {
  const float zoom = view.scale.y;
  if (style == DragStyle::kWall) {
    return {std::max(30 - 60 / zoom / 2, 0.0f), std::max(60 - 60 / zoom / 2, 0.0f)};
  }
  return {std::max(90 - window_.viewAngle / zoom / 2, 0.0f), 0};
}

// Rotates the selected small view toward the point (x, y) of the overview.
void Gestures::AimSelectedViewAt(int x, int y) {
  const ViewLayout* layout = window_.Layout();
  if (!layout) return;
  const auto overview = std::ranges::find(layout->views, true, &SubView::isOverview);
  const int selected = window_.SelectedSubView();
  SubViewTransforms* transforms = window_.TransformsOf(selected);
  if (overview == layout->views.end() || !transforms) return;
  animations_.StopAnimationsOfSubView(selected);
  if (window_.HasTwoLenses() || selected >= layout->steerableCount) return;

  Transform& view = (*transforms)[0];
  const PickedPoint point{static_cast<float>(x), static_cast<float>(window_.width),
                          static_cast<float>(y), static_cast<float>(window_.height)};
  if (overview->type == VERTEX_TYPE_PANORAMA) {
    view.rotation = RotationTowardPanoramaPoint(point);
    view.rotation.x = std::min(view.rotation.x, RotationLimits(DragStyle::kSmallView, view).pitch);
  } else if (const auto rotation = RotationTowardHemispherePoint(
                 point, ZoomedFieldOfView(window_.viewAngle, view.scale.y))) {
    view.rotation = *rotation;
  }
}

void Gestures::OnPointerPress(int x, int y) {
  pressed_ = true;
  pressedSubView_ = -1;
  animatesOnRelease_ = false;
  pressX_ = lastX_ = measurementStartX_ = x;
  pressY_ = lastY_ = y;
  pressMs_ = measurementStartMs_ = base::clock_ms();
  measuredSpeed_ = 0;
  if (circles_.count != 0) {
    PickCalibrationCircleAt(x, y);
    return;
  }

  const ViewLayout* layout = window_.Layout();
  if (!layout || !layout->HasSelectableSubViews()) {
    animatesOnRelease_ = !animations_.IsEmpty();  // true if this press stops a moving view
    animations_.StopAllAnimations();
    return;
  }
  pressedSubView_ = SubViewAt(x, y);
  if (pressedSubView_ >= 0) {
    animations_.StopAnimationsOfSubView(pressedSubView_);
    window_.SelectSubView(pressedSubView_);
  } else {
    AimSelectedViewAt(x, y);
  }
}

// Limits the position so that an enlarged picture always fills the window. Positions are in units
// of half the window's height.
void Gestures::KeepPictureInWindow(Vector3<float>& position, Vector3<float> scale) const {
  const float x = std::max(scale.x - 1, 0.0f) * window_.AspectRatio();
  const float y = std::max(scale.y - 1, 0.0f);
  position.x = std::clamp(position.x, -x, x);
  position.y = std::clamp(position.y, -y, y);
}

void Gestures::DragPlainPicture(Transform& view, Offset offset) {
  if (view.scale.x <= 1.00001f) return;
  view.position.x += 2 * offset.x / window_.height;
  view.position.y -= 2 * offset.y / window_.height;
  KeepPictureInWindow(view.position, view.scale);
}

void Gestures::DragCylinderOrCone(SubViewTransforms& transforms, Offset offset, int yFromPress) {
  constexpr float kSidewaysPixels = 20;
  const bool twoLenses = window_.HasTwoLenses();
  float& diameter = transforms[1].scale.x;
  if (std::abs(offset.x) < kSidewaysPixels && std::abs(yFromPress) > kSidewaysPixels) {
    diameter = std::clamp(diameter - offset.y * 10 / window_.height, kRoundDiameter, kFlatDiameter);
    const float tilt = 30 - (diameter - 1) * 6;
    transforms[0].rotation.x = twoLenses ? -tilt : tilt;
    transforms[0].scale = UniformScale(1 + (diameter - 1) * 0.1f);
  }
  const float turn = offset.x / window_.width;
  transforms[1].position.x += twoLenses ? -turn : turn;
}

void Gestures::OnPointerDrag(int x, int y, int cameraInstallMode) {
  if (!pressed_) return;
  constexpr uint32_t kMeasurementMs = 10;
  if (const uint32_t now = base::clock_ms(); now - measurementStartMs_ >= kMeasurementMs) {
    measuredSpeed_ = x - measurementStartX_;
    measurementStartX_ = x;
    measurementStartMs_ = now;
  }
  const Offset offset{static_cast<float>(x - lastX_), static_cast<float>(y - lastY_)};
  lastX_ = x;
  lastY_ = y;
  if ((offset.x == 0 && offset.y == 0) || window_.width <= 0 || window_.height <= 0) return;
  animatesOnRelease_ = true;

  if (circles_.count != 0) {
    if (circles_.pickedIndex < 0) return;
    const Offset unit = PixelsPerCalibrationUnit();
    circles_.circles[circles_.pickedIndex].x += offset.x / unit.x;
    circles_.circles[circles_.pickedIndex].y -= offset.y / unit.y;
    return;
  }

  const DragStyle style = DragStyleFor(cameraInstallMode);
  const int subView = SubViewToMove();
  SubViewTransforms* transforms = window_.TransformsOf(subView);
  if (!transforms) return;
  Transform& view = (*transforms)[0];
  const float pitch = offset.y / window_.height * 90;
  const float turn = offset.x / window_.width * 90;
  switch (style) {
    case DragStyle::kNone:
      AimSelectedViewAt(x, y);
      break;
    case DragStyle::kPlain:
      DragPlainPicture(view, offset);
      break;
    case DragStyle::kFree:
      view.rotation.x += pitch;
      view.rotation.y += turn;
      break;
    case DragStyle::kWall: {
      const Limits limits = RotationLimits(style, view);
      const float maxPitch = limits.pitch + kPitchOvershoot;
      const float maxYaw = limits.yaw + kYawOvershoot;
      view.rotation.x = std::clamp(view.rotation.x + pitch, -maxPitch, maxPitch);
      view.rotation.y = std::clamp(view.rotation.y + turn, -maxYaw, maxYaw);
      break;
    }
    case DragStyle::kCeiling:
    case DragStyle::kTilted:
    case DragStyle::kSmallView:
      view.rotation.x += pitch;
      view.rotation.z += turn;
      if (style != DragStyle::kTilted) {
        view.rotation.x = std::clamp(view.rotation.x, -kPitchOvershoot,
                                     RotationLimits(style, view).pitch + kPitchOvershoot);
      }
      break;
    case DragStyle::kCylinderOrCone:
      DragCylinderOrCone(*transforms, offset, y - pressY_);
      break;
    case DragStyle::kPanorama:
      // In a layout with several sub-views, the panorama moves twice as far as in the layout that
      // shows only a panorama.
      (*transforms)[1].position.x -=
          (window_.Layout()->HasSelectableSubViews() ? 2 : 1) * offset.x / window_.width;
      break;
  }
  if (window_.Layout()->dragsAllSubViews) {
    for (int i = 0; SubViewTransforms* each = window_.TransformsOf(i); ++i)
      (*each)[0].rotation = view.rotation;
  }
}

void Gestures::AnimateVector(VectorKind kind, bool inSecondTransform, Vector3<float> endValue,
                             int steps) {
  const auto start = [&](int subView) {
    animations_.StartAnimation({kind, inSecondTransform, subView, endValue, steps, false, true},
                               window_);
  };
  if (!window_.Layout()->dragsAllSubViews) return start(SubViewToMove());
  for (int i = 0; window_.TransformsOf(i); ++i) start(i);
}

// Lets a cylinder or cone keep spinning after the release. If its shape is between round and flat,
// an animation makes it either completely round or completely flat.
void Gestures::FlingCylinderOrCone(const SubViewTransforms& transforms, const Fling& fling) {
  const bool twoLenses = window_.HasTwoLenses();
  Vector3<float> position = transforms[1].position;
  if (fling.isBrief) position.x += twoLenses ? -2 * fling.speed.x : 2 * fling.speed.x;
  AnimateVector(VectorKind::kPosition, true, position, kFlingTicks);

  constexpr float kMaxRoundDiameter = 1.3f;
  const float diameter = transforms[1].scale.x;
  if (diameter == kFlatDiameter || diameter == kRoundDiameter) return;
  const bool round = diameter < kMaxRoundDiameter;
  Vector3<float> shape = transforms[1].scale;
  shape.x = round ? kRoundDiameter : kFlatDiameter;
  Vector3<float> rotation = transforms[0].rotation;
  rotation.x = round ? (twoLenses ? -30 : 30) : 0;
  AnimateVector(VectorKind::kScale, true, shape, kSnapTicks);
  AnimateVector(VectorKind::kRotation, false, rotation, kSnapTicks);
  AnimateVector(VectorKind::kScale, false, UniformScale(round ? 1 : 1.5f), kSnapTicks);
}

void Gestures::OnPointerRelease(int x, int y, int cameraInstallMode) {
  if (!pressed_) return;
  pressed_ = false;
  circles_.pickedIndex = -1;
  const SubViewTransforms* transforms = window_.TransformsOf(SubViewToMove());
  // Start an animation only after a drag, or if the press has stopped a moving view. After a click
  // on a view that was at rest, there is nothing to animate.
  if (animatesOnRelease_ && transforms && circles_.count == 0 && window_.width > 0 &&
      window_.height > 0) {
    FlingView(*transforms, DragStyleFor(cameraInstallMode), MeasureFling(x, y));
  }
  pressedSubView_ = -1;
}

Gestures::Fling Gestures::MeasureFling(int releaseX, int releaseY) const {
  constexpr int kFarPixels = 30;
  const int dx = releaseX - pressX_;
  const int dy = releaseY - pressY_;
  const auto ms = static_cast<int>(base::clock_ms() - pressMs_);
  const float seconds = std::max(ms, 1) / 1000.0f;
  Fling fling{{dx / seconds / window_.width, dy / seconds / window_.height}};
  fling.isFar = std::abs(dx) > kFarPixels;
  fling.isBrief = ms > 0 && ms < 1500;
  fling.isFlick = fling.isFar && ms > 100 && ms < 1500;
  fling.isFastFlick = fling.isFlick && ms < 800;
  return fling;
}

// Starts the animation that follows a release: the view keeps moving in the direction of the drag,
// or springs back if it was dragged beyond its limits.
void Gestures::FlingView(const SubViewTransforms& transforms, DragStyle style, const Fling& fling) {
  const Transform& view = transforms[0];
  const Limits limits = RotationLimits(style, view);
  Vector3<float> rotation = view.rotation;
  switch (style) {
    case DragStyle::kNone:
      break;
    case DragStyle::kPlain: {
      Vector3<float> position = view.position;
      position.x += fling.speed.x;
      position.y -= fling.speed.y;
      KeepPictureInWindow(position, view.scale);
      if (fling.isFlick) AnimateVector(VectorKind::kPosition, false, position, kFlingTicks);
      break;
    }
    case DragStyle::kFree:
      rotation.y += 180 * fling.speed.x;
      if (fling.isFastFlick) AnimateVector(VectorKind::kRotation, false, rotation, kFlingTicks);
      break;
    case DragStyle::kWall:
      rotation.x = std::clamp(rotation.x, -limits.pitch, limits.pitch);
      rotation.y = std::clamp(rotation.y, -limits.yaw, limits.yaw);
      AnimateVector(VectorKind::kRotation, false, rotation, kFlingTicks);
      break;
    case DragStyle::kCeiling:
    case DragStyle::kTilted: {
      constexpr int kMinSpinSpeed = 3;
      if (style != DragStyle::kTilted) {
        rotation.x = std::clamp(rotation.x, 0.0f, limits.pitch);
      }
      rotation.z += measuredSpeed_ * spinPerPixel_;
      if (fling.isFar && std::abs(measuredSpeed_) > kMinSpinSpeed) {
        AnimateVector(VectorKind::kRotation, false, rotation, kSpinTicks);
      }
      break;
    }
    case DragStyle::kSmallView:
      rotation.x = std::clamp(rotation.x, 0.0f, limits.pitch);
      rotation.z += 180 * fling.speed.x;
      if (fling.isFar && fling.isBrief)
        AnimateVector(VectorKind::kRotation, false, rotation, kFlingTicks);
      break;
    case DragStyle::kCylinderOrCone:
      FlingCylinderOrCone(transforms, fling);
      break;
    case DragStyle::kPanorama: {
      Vector3<float> position = transforms[1].position;
      if (fling.isBrief) position.x -= 2 * fling.speed.x;
      AnimateVector(VectorKind::kPosition, true, position, kFlingTicks);
      break;
    }
  }
}

// --- Wheel

void Gestures::OnWheel(int delta, int x, int y) {
  if (delta == 0) return;
  if (circles_.count != 0) {
    PickCalibrationCircleAt(x, y);
    if (circles_.pickedIndex >= 0) {
      float& radius = circles_.circles[circles_.pickedIndex].radius;
      radius = std::clamp(radius + (delta > 0 ? 0.01f : -0.01f), 0.5f, 1.8f);
    }
    circles_.pickedIndex = -1;
    return;
  }
  const ViewLayout* layout = window_.Layout();
  switch (layout ? layout->wheelStyle : WheelStyle::kNone) {
    case WheelStyle::kNone:
      return;
    case WheelStyle::kPlain:
      return ZoomPlainPicture(delta);
    case WheelStyle::kHemisphere:
      return ZoomHemisphere(delta);
    case WheelStyle::kSmallView:
      return ZoomSmallView(delta, SubViewAt(x, y));
    case WheelStyle::kPanorama:
      return ZoomPanorama(delta);
    case WheelStyle::kSphere:
      return ZoomSphere(delta);
  }
}

void Gestures::ZoomPlainPicture(int wheelDelta) {
  constexpr float kStep = 0.1f;
  constexpr float kMaxScale = 8;
  animations_.StopAllAnimations();
  Transform& view = (*window_.TransformsOf(0))[0];
  const float scale = std::clamp(view.scale.x + (wheelDelta > 0 ? kStep : -kStep), 1.0f, kMaxScale);
  const float growth = scale / std::max(view.scale.x, 1.0f);
  view.scale = UniformScale(scale);
  view.position.x *= growth;  // keeps the same point in the middle of the window
  view.position.y *= growth;
  KeepPictureInWindow(view.position, view.scale);
}

// Zooming in moves the eye toward the hemisphere's centre, which it reaches at kNearest. After
// that, zooming in narrows the field of view. Zooming out does the reverse.
void Gestures::ZoomHemisphere(int wheelDelta) {
  constexpr float kNearest = 3;
  constexpr float kNearStep = 0.05f;
  const SubView& initialView = window_.Layout()->views[0];
  const bool tilted = initialView.isTilted;
  if (tilted && window_.HasTwoLenses()) return;
  animations_.StopAllAnimations();

  Transform& view = (*window_.TransformsOf(0))[0];
  const float factor = window_.viewAngle / 60;
  const float step = 0.02f * factor;
  if (wheelDelta > 0) {
    if (view.position.z < kNearest) {
      view.position.z = std::min(view.position.z + kNearStep, kNearest);
    } else {
      view.scale = UniformScale(std::min(view.scale.x + step, std::max(3 * factor, 1.0f)));
    }
    return;
  }
  const float smallest = initialView.oneLensTransform.scale.x;
  if (view.scale.x != smallest) {
    view.scale = UniformScale(std::max(view.scale.x - step, smallest));
  } else if (tilted) {
    view.position.z = std::max(view.position.z - 0.085f, 0.0f);
  } else {
    view.position.z = std::max(view.position.z - kNearStep, 0.0f);
    view.rotation.x -= std::clamp(view.rotation.x, -3.0f, 3.0f);
  }
}

void Gestures::ZoomSmallView(int wheelDelta, int subView) {
  SubViewTransforms* transforms = window_.TransformsOf(subView);
  if (!transforms) return;
  const float factor = window_.viewAngle / 60;
  const float step = (wheelDelta > 0 ? 0.02f : -0.02f) * factor;
  animations_.StopAnimationsOfSubView(subView);
  Vector3<float>& scale = (*transforms)[0].scale;
  scale = UniformScale(std::clamp(scale.x + step, 1.0f, std::max(4 * factor, 1.0f)));
}

void Gestures::ZoomPanorama(int wheelDelta) {
  Vector3<float>& scale = (*window_.TransformsOf(0))[0].scale;
  const float factor = wheelDelta > 0 ? 1.05f : 0.9523f;
  scale = {scale.x * factor, scale.y * factor, scale.z * factor};
  if (scale.y < 0.5f) scale = {1, 0.5f, 1};
  if (scale.y > 1) scale = {2, 1, 2};
}

void Gestures::ZoomSphere(int wheelDelta) {
  constexpr float kStep = 0.006f;
  animations_.StopAllAnimations();
  Transform& view = (*window_.TransformsOf(0))[0];
  if (wheelDelta > 0 && view.position.z < 0) {
    view.position.z = std::min(view.position.z + 0.2f, 0.0f);
  } else if (wheelDelta > 0) {
    view.scale = UniformScale(std::min(view.scale.x + kStep, 3.0f));
  } else if (view.scale.x > 1) {
    view.scale = UniformScale(std::max(view.scale.x - kStep, 1.0f));
  } else {
    view.position.z = std::max(view.position.z - 0.05f, -2.5f);
  }
}

// Returns how many pixels of the window correspond to one unit of the calibration circles, which is
// half the picture's height. The horizontal and the vertical result differ if the picture is
// stretched to fill the window.
Gestures::Offset Gestures::PixelsPerCalibrationUnit() const {
  return {window_.width / 2.0f / window_.PictureAspectRatio(), window_.height / 2.0f};
}

void Gestures::PickCalibrationCircleAt(int x, int y) {
  const Offset unit = PixelsPerCalibrationUnit();
  circles_.pickedIndex = -1;
  for (int i = 0; i < std::min(circles_.count, 2) && circles_.pickedIndex < 0; ++i) {
    const CalibrationCircles::Circle& circle = circles_.circles[i];
    const float dx = (x - window_.width / 2.0f) / unit.x - circle.x;
    const float dy = (unit.y - y) / unit.y - circle.y;
    if (std::hypot(dx, dy) < circle.radius) circles_.pickedIndex = i;
  }
}
