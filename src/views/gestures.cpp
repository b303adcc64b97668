#include "views/gestures.h"

#include <algorithm>
#include <cmath>

#include "views/steering.h"

namespace {

// How long the animations after a release take, in ticks.
constexpr int kFling = 100;
constexpr int kSpin = 75;
constexpr int kSnap = 33;

// How far a view can be dragged beyond its limits, in degrees. When the mouse button is released,
// the view springs back.
constexpr float kPitchGive = 10;
constexpr float kYawGive = 20;

// The smallest and the largest diameter of a cylinder or cone. With the smallest, the complete
// shape is visible. With the largest, the visible part looks flat.
constexpr float kRound = 1;
constexpr float kFlat = 6;

Vector3<float> Even(float value) {
  return {value, value, value};
}

}  // namespace

DragStyle Gestures::StyleOf(int installMode) const {
  const ViewLayout* layout = window_.Layout();
  if (!layout) return DragStyle::kNone;
  if (layout->HasChoice()) {
    const int pressed = pressedSubView_;
    if (pressed < 0 || pressed >= std::ssize(layout->views)) return DragStyle::kNone;
    if (layout->views[pressed].type == VERTEX_TYPE_PANORAMA) return DragStyle::kPanorama;
  }
  switch (layout->drag) {
    case DragStyle::kCeiling:
    case DragStyle::kTilted:
    case DragStyle::kSmallView: {
      if (window_.TwoLenses()) return DragStyle::kFree;
      const bool onWall = installMode != 0 && layout->views.size() == 1;
      return onWall ? DragStyle::kWall : layout->drag;
    }
    default:
      return layout->drag;
  }
}

int Gestures::MovedSubView() const {
  return std::max(pressedSubView_, 0);
}

// Returns the index of the sub-view at a point of the window. Returns -1 on an overview, and in
// layouts whose sub-views can't be selected.
int Gestures::SubViewAt(int x, int y) const {
  const ViewLayout* layout = window_.Layout();
  if (!layout || !layout->HasChoice()) return -1;
  const auto twelfth = [](int at, int size) {
    return size > 0 ? std::clamp(at, 0, size - 1) * 12 / size : 0;
  };
  const int column = twelfth(x, window_.width);
  const int row = 11 - twelfth(y, window_.height);
  const auto isThere = [&](const SubView& view) {
    const TwelfthRect& rect = view.rect;
    return column >= rect.x && column < rect.x + rect.width && row >= rect.y &&
           row < rect.y + rect.height;
  };
  const auto found = std::ranges::find_if(layout->views, isThere);
  if (found == layout->views.end() || found->overview) return -1;
  return static_cast<int>(found - layout->views.begin());
}

// Lets a view rotate until its edge reaches the edge of the picture. A view that is wider than the
// picture gets limits of 0, so it always returns to the middle.
Gestures::Limits Gestures::LimitsOf(DragStyle style, const Transform& view) const {
  const float zoom = view.scale.y;
  if (style == DragStyle::kWall) {
    return {std::max(30 - 60 / zoom / 2, 0.0f), std::max(60 - 60 / zoom / 2, 0.0f)};
  }
  return {std::max(90 - window_.viewAngle / zoom / 2, 0.0f), 0};
}

// Turns the selected small view toward the point of the overview at x, y.
void Gestures::SteerTo(int x, int y) {
  const ViewLayout* layout = window_.Layout();
  if (!layout) return;
  const auto overview = std::ranges::find(layout->views, true, &SubView::overview);
  const int selected = window_.SelectedSubView();
  SubViewPlace* place = window_.Place(selected);
  if (overview == layout->views.end() || !place) return;
  animations_.Clear(selected);
  if (window_.TwoLenses() || selected >= layout->steered) return;

  Transform& view = (*place)[0];
  const PickedPoint point{static_cast<float>(x), static_cast<float>(window_.width),
                          static_cast<float>(y), static_cast<float>(window_.height)};
  if (overview->type == VERTEX_TYPE_PANORAMA) {
    view.rotation = SteerOnPanorama(point);
    view.rotation.x = std::min(view.rotation.x, LimitsOf(DragStyle::kSmallView, view).pitch);
  } else if (const auto rotation =
                 SteerOnHemisphere(point, FieldOfView(window_.viewAngle, view.scale.y))) {
    view.rotation = *rotation;
  }
}

void Gestures::Press(int x, int y) {
  pressed_ = true;
  pressedSubView_ = -1;
  unsettled_ = false;
  pressX_ = lastX_ = speedX_ = x;
  pressY_ = lastY_ = y;
  pressMs_ = speedMs_ = base::clock_ms();
  speed_ = 0;
  if (circles_.mode != 0) {
    PickCircle(x, y);
    return;
  }

  const ViewLayout* layout = window_.Layout();
  if (!layout || !layout->HasChoice()) {
    unsettled_ = !animations_.Empty();  // the press has stopped a moving view
    animations_.Clear();
    return;
  }
  pressedSubView_ = SubViewAt(x, y);
  if (pressedSubView_ >= 0) {
    animations_.Clear(pressedSubView_);
    window_.SelectSubView(pressedSubView_);
  } else {
    SteerTo(x, y);
  }
}

// Limits the position so that an enlarged picture always fills the window. Positions are in units
// of half the window's height.
void Gestures::KeepInWindow(Vector3<float>& position, Vector3<float> scale) const {
  const float x = std::max(scale.x - 1, 0.0f) * window_.Aspect();
  const float y = std::max(scale.y - 1, 0.0f);
  position.x = std::clamp(position.x, -x, x);
  position.y = std::clamp(position.y, -y, y);
}

void Gestures::DragPlain(Transform& view, Move pixels) {
  if (view.scale.x <= 1.00001f) return;
  view.position.x += 2 * pixels.x / window_.height;
  view.position.y -= 2 * pixels.y / window_.height;
  KeepInWindow(view.position, view.scale);
}

void Gestures::DragSolid(SubViewPlace& place, Move pixels, int fromPress) {
  constexpr float kSidewaysPixels = 20;
  const bool twoLenses = window_.TwoLenses();
  float& diameter = place[1].scale.x;
  if (std::abs(pixels.x) < kSidewaysPixels && std::abs(fromPress) > kSidewaysPixels) {
    diameter = std::clamp(diameter - pixels.y * 10 / window_.height, kRound, kFlat);
    const float tilt = 30 - (diameter - 1) * 6;
    place[0].rotation.x = twoLenses ? -tilt : tilt;
    place[0].scale = Even(1 + (diameter - 1) * 0.1f);
  }
  const float turn = pixels.x / window_.width;
  place[1].position.x += twoLenses ? -turn : turn;
}

void Gestures::Drag(int x, int y, int installMode) {
  if (!pressed_) return;
  constexpr uint32_t kSampleMs = 10;
  if (const uint32_t now = base::clock_ms(); now - speedMs_ >= kSampleMs) {
    speed_ = x - speedX_;
    speedX_ = x;
    speedMs_ = now;
  }
  const Move pixels{static_cast<float>(x - lastX_), static_cast<float>(y - lastY_)};
  lastX_ = x;
  lastY_ = y;
  if ((pixels.x == 0 && pixels.y == 0) || window_.width <= 0 || window_.height <= 0) return;
  unsettled_ = true;

  if (circles_.mode != 0) {
    if (circles_.picked < 0) return;
    const Move unit = CircleUnit();
    circles_.circles[circles_.picked].x += pixels.x / unit.x;
    circles_.circles[circles_.picked].y -= pixels.y / unit.y;
    return;
  }

  const DragStyle style = StyleOf(installMode);
  const int subView = MovedSubView();
  SubViewPlace* place = window_.Place(subView);
  if (!place) return;
  Transform& view = (*place)[0];
  const float pitch = pixels.y / window_.height * 90;
  const float turn = pixels.x / window_.width * 90;
  switch (style) {
    case DragStyle::kNone:
      SteerTo(x, y);
      break;
    case DragStyle::kPlain:
      DragPlain(view, pixels);
      break;
    case DragStyle::kFree:
      view.rotation.x += pitch;
      view.rotation.y += turn;
      break;
    case DragStyle::kWall: {
      const Limits limits = LimitsOf(style, view);
      const float pitchEnd = limits.pitch + kPitchGive;
      const float yawEnd = limits.yaw + kYawGive;
      view.rotation.x = std::clamp(view.rotation.x + pitch, -pitchEnd, pitchEnd);
      view.rotation.y = std::clamp(view.rotation.y + turn, -yawEnd, yawEnd);
      break;
    }
    case DragStyle::kCeiling:
    case DragStyle::kTilted:
    case DragStyle::kSmallView:
      view.rotation.x += pitch;
      view.rotation.z += turn;
      if (style != DragStyle::kTilted) {
        view.rotation.x =
            std::clamp(view.rotation.x, -kPitchGive, LimitsOf(style, view).pitch + kPitchGive);
      }
      break;
    case DragStyle::kSolid:
      DragSolid(*place, pixels, y - pressY_);
      break;
    case DragStyle::kPanorama:
      // In a layout with several sub-views, the panorama moves twice as far as in the layout that
      // shows only a panorama.
      (*place)[1].position.x -= (window_.Layout()->HasChoice() ? 2 : 1) * pixels.x / window_.width;
      break;
  }
  if (window_.Layout()->together) {
    for (int i = 0; SubViewPlace* each = window_.Place(i); ++i) (*each)[0].rotation = view.rotation;
  }
}

void Gestures::Animate(Moved kind, bool set, Vector3<float> end, int steps) {
  const auto start = [&](int subView) {
    animations_.Start({kind, set, subView, end, steps, false, true}, window_);
  };
  if (!window_.Layout()->together) return start(MovedSubView());
  for (int i = 0; window_.Place(i); ++i) start(i);
}

// Lets a cylinder or cone spin on after the release. If its shape is between round and flat, an
// animation makes it either completely round or completely flat.
void Gestures::SettleSolid(const SubViewPlace& place, const Fling& fling) {
  const bool twoLenses = window_.TwoLenses();
  Vector3<float> position = place[1].position;
  if (fling.timed) position.x += twoLenses ? -2 * fling.speed.x : 2 * fling.speed.x;
  Animate(Moved::kPosition, true, position, kFling);

  constexpr float kStillRound = 1.3f;
  const float diameter = place[1].scale.x;
  if (diameter == kFlat || diameter == kRound) return;
  const bool round = diameter < kStillRound;
  Vector3<float> shape = place[1].scale;
  shape.x = round ? kRound : kFlat;
  Vector3<float> rotation = place[0].rotation;
  rotation.x = round ? (twoLenses ? -30 : 30) : 0;
  Animate(Moved::kScale, true, shape, kSnap);
  Animate(Moved::kRotation, false, rotation, kSnap);
  Animate(Moved::kScale, false, Even(round ? 1 : 1.5f), kSnap);
}

void Gestures::Release(int x, int y, int installMode) {
  if (!pressed_) return;
  pressed_ = false;
  circles_.picked = -1;
  const SubViewPlace* place = window_.Place(MovedSubView());
  // A click on a view that was at rest starts no animation.
  if (unsettled_ && place && circles_.mode == 0 && window_.width > 0 && window_.height > 0) {
    Settle(*place, StyleOf(installMode), FlingTo(x, y));
  }
  pressedSubView_ = -1;
}

Gestures::Fling Gestures::FlingTo(int x, int y) const {
  constexpr int kFarPixels = 30;
  const int dx = x - pressX_;
  const int dy = y - pressY_;
  const auto ms = static_cast<int>(base::clock_ms() - pressMs_);
  const float seconds = std::max(ms, 1) / 1000.0f;
  Fling fling{{dx / seconds / window_.width, dy / seconds / window_.height}};
  fling.far = std::abs(dx) > kFarPixels;
  fling.timed = ms > 0 && ms < 1500;
  fling.quick = fling.far && ms > 100 && ms < 1500;
  fling.shortAndQuick = fling.quick && ms < 800;
  return fling;
}

// Starts the animation that follows a release: the view keeps moving in the direction of the drag,
// or springs back if it was dragged beyond its limits.
void Gestures::Settle(const SubViewPlace& place, DragStyle style, const Fling& fling) {
  const Transform& view = place[0];
  const Limits limits = LimitsOf(style, view);
  Vector3<float> rotation = view.rotation;
  switch (style) {
    case DragStyle::kNone:
      break;
    case DragStyle::kPlain: {
      Vector3<float> position = view.position;
      position.x += fling.speed.x;
      position.y -= fling.speed.y;
      KeepInWindow(position, view.scale);
      if (fling.quick) Animate(Moved::kPosition, false, position, kFling);
      break;
    }
    case DragStyle::kFree:
      rotation.y += 180 * fling.speed.x;
      if (fling.shortAndQuick) Animate(Moved::kRotation, false, rotation, kFling);
      break;
    case DragStyle::kWall:
      rotation.x = std::clamp(rotation.x, -limits.pitch, limits.pitch);
      rotation.y = std::clamp(rotation.y, -limits.yaw, limits.yaw);
      Animate(Moved::kRotation, false, rotation, kFling);
      break;
    case DragStyle::kCeiling:
    case DragStyle::kTilted: {
      constexpr int kStill = 3;
      if (style != DragStyle::kTilted) {
        rotation.x = std::clamp(rotation.x, 0.0f, limits.pitch);
      }
      rotation.z += speed_ * spinPerPixel_;
      if (fling.far && std::abs(speed_) > kStill) {
        Animate(Moved::kRotation, false, rotation, kSpin);
      }
      break;
    }
    case DragStyle::kSmallView:
      rotation.x = std::clamp(rotation.x, 0.0f, limits.pitch);
      rotation.z += 180 * fling.speed.x;
      if (fling.far && fling.timed) Animate(Moved::kRotation, false, rotation, kFling);
      break;
    case DragStyle::kSolid:
      SettleSolid(place, fling);
      break;
    case DragStyle::kPanorama: {
      Vector3<float> position = place[1].position;
      if (fling.timed) position.x -= 2 * fling.speed.x;
      Animate(Moved::kPosition, true, position, kFling);
      break;
    }
  }
}

// --- Wheel

void Gestures::Wheel(int delta, int x, int y) {
  if (delta == 0) return;
  if (circles_.mode != 0) {
    PickCircle(x, y);
    if (circles_.picked >= 0) {
      float& radius = circles_.circles[circles_.picked].radius;
      radius = std::clamp(radius + (delta > 0 ? 0.01f : -0.01f), 0.5f, 1.8f);
    }
    circles_.picked = -1;
    return;
  }
  const ViewLayout* layout = window_.Layout();
  switch (layout ? layout->wheel : WheelStyle::kNone) {
    case WheelStyle::kNone:
      return;
    case WheelStyle::kPlain:
      return WheelPlain(delta);
    case WheelStyle::kHemisphere:
      return WheelHemisphere(delta);
    case WheelStyle::kSmallView:
      return WheelSmallView(delta, SubViewAt(x, y));
    case WheelStyle::kPanorama:
      return WheelPanorama(delta);
    case WheelStyle::kSphere:
      return WheelSphere(delta);
  }
}

void Gestures::WheelPlain(int delta) {
  constexpr float kStep = 0.1f;
  constexpr float kLargest = 8;
  animations_.Clear();
  Transform& view = (*window_.Place(0))[0];
  const float scale = std::clamp(view.scale.x + (delta > 0 ? kStep : -kStep), 1.0f, kLargest);
  const float growth = scale / std::max(view.scale.x, 1.0f);
  view.scale = Even(scale);
  view.position.x *= growth;  // keeps the same point in the middle of the window
  view.position.y *= growth;
  KeepInWindow(view.position, view.scale);
}

// Zooming in first moves the view closer, then enlarges it. Zooming out first shrinks the view,
// then moves it away.
void Gestures::WheelHemisphere(int delta) {
  constexpr float kNearest = 3;
  constexpr float kNearStep = 0.05f;
  const SubView& beginning = window_.Layout()->views[0];
  const bool tilted = beginning.tilted;
  if (tilted && window_.TwoLenses()) return;
  animations_.Clear();

  Transform& view = (*window_.Place(0))[0];
  const float factor = window_.viewAngle / 60;
  const float step = 0.02f * factor;
  if (delta > 0) {
    if (view.position.z < kNearest) {
      view.position.z = std::min(view.position.z + kNearStep, kNearest);
    } else {
      view.scale = Even(std::min(view.scale.x + step, std::max(3 * factor, 1.0f)));
    }
    return;
  }
  const float smallest = beginning.oneLens.scale.x;
  if (view.scale.x != smallest) {
    view.scale = Even(std::max(view.scale.x - step, smallest));
  } else if (tilted) {
    view.position.z = std::max(view.position.z - 0.085f, 0.0f);
  } else {
    view.position.z = std::max(view.position.z - kNearStep, 0.0f);
    view.rotation.x -= std::clamp(view.rotation.x, -3.0f, 3.0f);
  }
}

void Gestures::WheelSmallView(int delta, int subView) {
  SubViewPlace* place = window_.Place(subView);
  if (!place) return;
  const float factor = window_.viewAngle / 60;
  const float step = (delta > 0 ? 0.02f : -0.02f) * factor;
  animations_.Clear(subView);
  Vector3<float>& scale = (*place)[0].scale;
  scale = Even(std::clamp(scale.x + step, 1.0f, std::max(4 * factor, 1.0f)));
}

void Gestures::WheelPanorama(int delta) {
  Vector3<float>& scale = (*window_.Place(0))[0].scale;
  const float factor = delta > 0 ? 1.05f : 0.9523f;
  scale = {scale.x * factor, scale.y * factor, scale.z * factor};
  if (scale.y < 0.5f) scale = {1, 0.5f, 1};
  if (scale.y > 1) scale = {2, 1, 2};
}

void Gestures::WheelSphere(int delta) {
  constexpr float kStep = 0.006f;
  animations_.Clear();
  Transform& view = (*window_.Place(0))[0];
  if (delta > 0 && view.position.z < 0) {
    view.position.z = std::min(view.position.z + 0.2f, 0.0f);
  } else if (delta > 0) {
    view.scale = Even(std::min(view.scale.x + kStep, 3.0f));
  } else if (view.scale.x > 1) {
    view.scale = Even(std::max(view.scale.x - kStep, 1.0f));
  } else {
    view.position.z = std::max(view.position.z - 0.05f, -2.5f);
  }
}

// Returns how many window pixels one unit of the calibration circles covers. One unit is half the
// picture's height. The two directions differ because the picture is stretched to fill the window.
Gestures::Move Gestures::CircleUnit() const {
  return {window_.width / 2.0f / window_.PictureAspect(), window_.height / 2.0f};
}

void Gestures::PickCircle(int x, int y) {
  const Move unit = CircleUnit();
  circles_.picked = -1;
  for (int i = 0; i < std::min(circles_.mode, 2) && circles_.picked < 0; ++i) {
    const FactoryCircles::Circle& circle = circles_.circles[i];
    const float dx = (x - window_.width / 2.0f) / unit.x - circle.x;
    const float dy = (unit.y - y) / unit.y - circle.y;
    if (std::hypot(dx, dy) < circle.radius) circles_.picked = i;
  }
}
