// Rotates fisheye views towards the objects that move in the camera's picture.
#pragma once

#include <array>
#include <atomic>
#include <memory>

#include "display_api.h"
#include "render/motion/tracker.h"

// The tracker reports the moving objects of a picture as boxes. Each box gets a slot, which is the
// number of the sub-view that follows the box. Boxes without a free slot are ignored.
class MotionFollow {
 public:
  explicit MotionFollow(GLES_STRUCT& state) : state_(state) {}

  bool IsEnabled(int window) const { return enabled_[window]; }

  void Enable(int window, bool on);
  void SetOptions(int areaThreshold, int missLimit);

  // Only the main thread may call the functions below.

  // The tracker's GL objects are lost with the GL context, so each context needs a new tracker.
  void ForgetContext() { tracker_.reset(); }
  void RestoreContext();
  // Must be called whenever the window has got a new picture. Every third picture is examined.
  void OnPicture(int window);
  // Must be called when the window's video was closed. The next video may come from another camera,
  // so its first picture isn't compared with the last picture of the old video.
  void OnClosed(int window);

 private:
  // The largest number of sub-views that can follow objects in one window.
  static constexpr int kSlots = 5;

  // The edges of a moving box, in blocks of the tracker's grid. Rows count from the picture's
  // bottom.
  struct Box {
    float left, top, right, bottom;
  };

  // Handles a report of the tracker; see MotionTrackingCallback. Returns the box's slot, or -1 to
  // make the tracker forget the box.
  int OnMotion(int slot, int window, bool lost, const Box& box);
  // Returns a slot of the window that was free and marks it as used, or returns -1.
  int TakeSlot(int window);

  GLES_STRUCT& state_;
  std::unique_ptr<GPUMotionTracking> tracker_;
  int areaThreshold_ = 10;
  int missLimit_ = 85;
  std::array<std::atomic<bool>, kWindowCount> enabled_{};
  std::array<std::atomic<bool>, kWindowCount> beginsAnew_{};
  std::array<unsigned, kWindowCount> pictures_{};
  std::array<std::array<bool, kSlots>, kWindowCount> slotsUsed_{};
};
