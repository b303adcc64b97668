// Handles the mouse in one window: drags and the wheel move, rotate and zoom the window's views.
#pragma once

#include <cstdint>

#include "views/animations.h"
#include "views/window_state.h"

// The circles that are drawn over the camera's picture to calibrate its lenses. Positions and radii
// are in units of half the picture's height. Positions are measured from the picture's centre, with
// y pointing up.
struct CalibrationCircles {
  struct Circle {
    float x = 0;
    float y = 0;
    float radius = 1;
  };
  int count = 0;  // number of circles on the screen, 0 while calibration is off
  Circle circles[2] = {{-1, 0, 1}, {1, 0, 1}};
  int pickedIndex = -1;  // index of the circle under the pointer, -1 if there is none
};

// Changes a window's views and starts animations when the mouse is used. Points are in pixels from
// the window's upper left corner. Drags and releases are ignored if the mouse button wasn't pressed
// in this window.
//
// The install mode is the way the camera is mounted: 0 on the ceiling, 1 or 2 on a wall.
class Gestures {
 public:
  Gestures(WindowState& window, Animations& animations, CalibrationCircles& circles)
      : window_(window), animations_(animations), circles_(circles) {}

  void OnPointerPress(int x, int y);
  void OnPointerDrag(int x, int y, int cameraInstallMode);
  void OnPointerRelease(int x, int y, int cameraInstallMode);
  void OnWheel(int delta, int x, int y);

  // Sets how far a view keeps spinning after a drag. "value" is the angle in degrees for each pixel
  // that the pointer moved in the last 10 ms of the drag. "index" must be 1; other indexes are
  // ignored.
  void SetGestureParameter(int index, float value) {
    if (index == 1) spinPerPixel_ = value;
  }

  // Returns the index of the sub-view in which the mouse button is held down, or -1 if there is
  // none. Overviews don't count.
  int PressedSubView() const { return pressedSubView_; }

 private:
  // A horizontal and a vertical distance. Some functions use pixels, others use the window's width
  // and height as units.
  struct Offset {
    float x;
    float y;
  };

  // How the pointer moved while the mouse button was down.
  struct Fling {
    Offset speed;     // average speed in window widths and heights per second
    bool isFar;       // the pointer moved more than 30 pixels to the left or right
    bool isBrief,     // the button was down for less than 1.5 seconds
        isFlick,      // "isFar" is true, and the button was down for 0.1 to 1.5 seconds
        isFastFlick;  // "isFar" is true, and the button was down for 0.1 to 0.8 seconds
  };

  // How far a view may be rotated, in degrees.
  struct Limits {
    // The largest pitch. The smallest pitch is 0 for a camera on the ceiling, and the negative of
    // this value for a camera on a wall.
    float pitch;
    // The largest yaw to either side. Only used for cameras on a wall, because the views of other
    // cameras can spin freely.
    float yaw;
  };

  DragStyle DragStyleFor(int cameraInstallMode) const;
  int SubViewToMove() const;
  int SubViewAt(int x, int y) const;
  Limits RotationLimits(DragStyle style, const Transform& view) const;
  void AimSelectedViewAt(int x, int y);

  void KeepPictureInWindow(Vector3<float>& position, Vector3<float> scale) const;
  void DragPlainPicture(Transform& view, Offset offset);
  void DragCylinderOrCone(SubViewTransforms& transforms, Offset offset, int yFromPress);
  Fling MeasureFling(int releaseX, int releaseY) const;
  void FlingView(const SubViewTransforms& transforms, DragStyle style, const Fling& fling);
  void FlingCylinderOrCone(const SubViewTransforms& transforms, const Fling& fling);
  void AnimateVector(VectorKind kind, bool inSecondTransform, Vector3<float> endValue, int steps);

  void ZoomPlainPicture(int wheelDelta);
  void ZoomHemisphere(int wheelDelta);
  void ZoomSmallView(int wheelDelta, int subView);
  void ZoomPanorama(int wheelDelta);
  void ZoomSphere(int wheelDelta);
  Offset PixelsPerCalibrationUnit() const;
  void PickCalibrationCircleAt(int x, int y);

  WindowState& window_;
  Animations& animations_;
  CalibrationCircles& circles_;

  bool pressed_ = false;
  // Whether an animation may start when the mouse button is released. This is the case after a
  // drag, or if the press has stopped a moving view.
  bool animatesOnRelease_ = false;
  int pressedSubView_ = -1;
  int pressX_ = 0, pressY_ = 0;
  int lastX_ = 0, lastY_ = 0;
  uint32_t pressMs_ = 0;

  float spinPerPixel_ = 2.8f;

  // The pointer's horizontal speed, which is measured again and again during a drag. Each
  // measurement takes at least 10 ms, and counts how many pixels the pointer moves to the right.
  int measuredSpeed_ = 0;  // the result of the last complete measurement
  int measurementStartX_ = 0;
  uint32_t measurementStartMs_ = 0;
};
