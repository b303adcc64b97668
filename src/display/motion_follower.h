// Rotates fisheye views towards the objects that move in the camera's picture.
#pragma once

#include <array>
#include <atomic>
#include <memory>

#include "display_api.h"
#include "render/motion/tracker.h"

// The tracker reports the moving objects of a picture as boxes. Each box gets a slot, which is the
// number of the sub-view that follows the box. Boxes without a free slot are ignored.
class MotionFollower {
 public:
  explicit MotionFollower(GLES_STRUCT& state) : state_(state) {}

  bool IsEnabled(int window) const { return enabled_[window]; }

  void SetEnabled(int window, bool enabled);
  void SetOptions(int areaThreshold, int missLimit);

  // Only the main thread may call the functions below.

  // The tracker's GL objects are lost with the GL context, so each context needs a new tracker.
  void DestroyTracker() { tracker_.reset(); }
  void CreateTracker();
  // Must be called whenever the window has got a new picture. Every third picture is examined.
  void OnNewPicture(int window);
  // Must be called when the window's video was closed. The next video may come from another camera,
  // so its first picture isn't compared with the last picture of the old video.
  void OnVideoClosed(int window);

 private:
  // The largest number of sub-views that can follow objects in one window.
  static constexpr int kSlotsPerWindow = 5;

  // The edges of a moving box, in blocks of the tracker's grid. Rows count from the picture's
  // bottom.
  struct Box {
    float left, top, right, bottom;
  };

  // Handles a report of the tracker; see MotionTrackingCallback. Returns the box's slot, or -1 to
  // make the tracker forget the box.
  int OnBoxMoved(int slot, int window, bool isLost, const Box& box);
  // Returns a slot of the window that was free and marks it as used, or returns -1.
  int ReserveFreeSlot(int window);

  GLES_STRUCT& state_;
  std::unique_ptr<GPUMotionTracking> tracker_;
  int areaThreshold_ = 10;
  int missLimit_ = 85;
  std::array<std::atomic<bool>, kWindowCount> enabled_{};
  std::array<std::atomic<bool>, kWindowCount> needsReset_{};
  std::array<unsigned, kWindowCount> pictureCounts_{};
  std::array<std::array<bool, kSlotsPerWindow>, kWindowCount> isSlotUsed_{};
};
