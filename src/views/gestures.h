// Handles the mouse in one window: drags and the wheel move, rotate and zoom the window's views.
#pragma once

#include <cstdint>

#include "views/animations.h"
#include "views/window_state.h"

// The circles that are drawn over the camera's picture to calibrate its lenses. Positions and radii
// are in units of half the picture's height. Positions count from the picture's centre, y upwards.
struct FactoryCircles {
  struct Circle {
    float x = 0;
    float y = 0;
    float radius = 1;
  };
  int mode = 0;  // number of circles on the screen, 0 while calibration is off
  Circle circles[2] = {{-1, 0, 1}, {1, 0, 1}};
  int picked = -1;  // index of the circle under the pointer, -1 if there is none
};

// Changes a window's views and starts animations when the mouse is used. Points are in pixels from
// the window's upper left corner. A drag or a release without a press before it has no effect. The
// install mode says how the camera is mounted: 0 means on the ceiling, 1 and 2 mean on a wall.
class Gestures {
 public:
  Gestures(WindowState& window, Animations& animations, FactoryCircles& circles)
      : window_(window), animations_(animations), circles_(circles) {}

  void Press(int x, int y);
  void Drag(int x, int y, int installMode);
  void Release(int x, int y, int installMode);
  void Wheel(int delta, int x, int y);

  // Sets how far a view keeps spinning after a drag, if "which" is 1. "value" is the angle in
  // degrees for each pixel that the pointer moved in the last 10 ms. Any other "which" is ignored.
  void AdjustActionExperience(int which, float value) {
    if (which == 1) spinPerPixel_ = value;
  }

  // Returns the index of the sub-view on which the mouse button is held down. Returns -1 if the
  // button is up, on an overview, and in layouts whose sub-views can't be selected.
  int PressedSubView() const { return pressedSubView_; }

 private:
  // A distance in two directions, in pixels or in window widths and heights.
  struct Move {
    float x;
    float y;
  };

  // How the pointer moved between the press and the release.
  struct Fling {
    Move speed;  // in window widths and heights per second
    bool far;    // moved more than 30 pixels to the left or right
    // isBrief: released within 1.5 seconds. isFlick: isFar and isBrief, but longer than 0.1
    // seconds. isFastFlick: a flick that took less than 0.8 seconds.
    bool timed, quick, shortAndQuick;
  };

  // How far a view may be rotated, in degrees.
  struct Limits {
    // The largest pitch. The smallest pitch is 0, or -pitch for a camera on a wall.
    float pitch;
    // The largest yaw to either side. Only used for a camera on a wall; other views can spin
    // freely.
    float yaw;
  };

  DragStyle StyleOf(int installMode) const;
  int MovedSubView() const;
  int SubViewAt(int x, int y) const;
  Limits LimitsOf(DragStyle style, const Transform& view) const;
  void SteerTo(int x, int y);

  void KeepInWindow(Vector3<float>& position, Vector3<float> scale) const;
  void DragPlain(Transform& view, Move pixels);
  void DragSolid(SubViewPlace& place, Move pixels, int fromPress);
  Fling FlingTo(int x, int y) const;
  void Settle(const SubViewPlace& place, DragStyle style, const Fling& fling);
  void SettleSolid(const SubViewPlace& place, const Fling& fling);
  void Animate(Moved kind, bool set, Vector3<float> end, int steps);

  void WheelPlain(int delta);
  void WheelHemisphere(int delta);
  void WheelSmallView(int delta, int subView);
  void WheelPanorama(int delta);
  void WheelSphere(int delta);
  Move CircleUnit() const;
  void PickCircle(int x, int y);

  WindowState& window_;
  Animations& animations_;
  FactoryCircles& circles_;

  bool pressed_ = false;
  // Whether the release may start an animation: the pointer has been dragged, or the press has
  // stopped a moving view.
  bool unsettled_ = false;
  int pressedSubView_ = -1;
  int pressX_ = 0, pressY_ = 0;
  int lastX_ = 0, lastY_ = 0;
  uint32_t pressMs_ = 0;

  float spinPerPixel_ = 2.8f;

  // The pointer's sideways speed is measured in samples of 10 ms or more.
  int speed_ = 0;         // pixels to the right during the last complete sample
  int speedX_ = 0;        // where the pointer was when the present sample began
  uint32_t speedMs_ = 0;  // when the present sample began
};
