// Turns the pointer of one window into changes of its view.
#pragma once

#include <cstdint>

#include "views/animations.h"
#include "views/window_state.h"

// The circles that a picture's lenses are calibrated with, in units of half the picture's height
// from its centre, y up.
struct FactoryCircles {
  struct Circle {
    float x = 0;
    float y = 0;
    float radius = 1;
  };
  int mode = 0;  // 0 off, else how many circles there are
  Circle circles[2] = {{-1, 0, 1}, {1, 0, 1}};
  int picked = -1;
};

// Points are in pixels from the window's upper left corner. A drag or release without a press does
// nothing. The install mode says how the camera is mounted: 0 on the ceiling, 1 and 2 on a wall.
class Gestures {
 public:
  Gestures(WindowState& window, Animations& animations, FactoryCircles& circles)
      : window_(window), animations_(animations), circles_(circles) {}

  void Press(int x, int y);
  void Drag(int x, int y, int installMode);
  void Release(int x, int y, int installMode);
  void Wheel(int delta, int x, int y);

  // How far a view spins on: 1 sets the degrees for each pixel of the pointer's last 10 ms. Other
  // numbers set nothing.
  void AdjustActionExperience(int which, float value) {
    if (which == 1) spinPerPixel_ = value;
  }

  // The sub-view that the press has hit, -1 for none.
  int PressedSubView() const { return pressedSubView_; }

 private:
  // A movement, in pixels or in parts of the window.
  struct Move {
    float x;
    float y;
  };

  // From the press to the release.
  struct Fling {
    Move speed;  // windows a second
    bool far;    // sideways
    bool timed, quick, shortAndQuick;
  };

  // The range that a view may be turned in, in degrees.
  struct Limits {
    float pitch;  // upwards; 0 is the other end, or its mirror image for a camera on a wall
    float yaw;    // both ways; 0 where the view may spin all round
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
  bool unsettled_ = false;  // the view has been moved, or stopped while it moved
  int pressedSubView_ = -1;
  int pressX_ = 0, pressY_ = 0;
  int lastX_ = 0, lastY_ = 0;
  uint32_t pressMs_ = 0;

  float spinPerPixel_ = 2.8f;

  // Pixels to the right during the last sample of 10 ms or more.
  int speed_ = 0;
  int speedX_ = 0;
  uint32_t speedMs_ = 0;
};
