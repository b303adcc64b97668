// Rotates fisheye views towards the objects that move in the camera's picture.
#pragma once

#include <array>
#include <atomic>
#include <memory>

#include "display_api.h"
#include "render/motion/tracker.h"

// The motion tracker reports a box around each moving object. Each box is followed by one sub-view,
// which rotates toward it. If all sub-views already follow other boxes, the new box is ignored.
class MotionFollower {
 public:
  explicit MotionFollower(GLES_STRUCT& state) : state_(state) {}

  bool IsMotionFollowingEnabled(int window) const { return enabled_[window]; }

  void EnableMotionFollowing(int window, bool enabled);
  void SetTrackerOptions(int areaThreshold, int missLimit);

  // Only the main thread may call the functions below.

  // The tracker's GL objects are lost with the GL context, so each context needs a new tracker.
  void DestroyMotionTracker() { tracker_.reset(); }
  void CreateMotionTracker();
  // Looks for moving objects in the window's new picture and rotates the sub-views toward them.
  // Must be called for every new picture, but examines only every third one.
  void TrackMotionInNewPicture(int window);
  // Must be called when the window's video was closed. The next video may come from another camera,
  // so its first picture isn't compared with the last picture of the closed video.
  void ResetMotionTracking(int window);

 private:
  // At most this many sub-views of a window can follow moving objects. This is the largest
  // rotatableCount of all view layouts.
  static constexpr int kMaxFollowingSubViews = 5;

  // The edges of a moving object's box, in blocks. The tracker divides the picture into 50 x 50
  // blocks. Rows are counted from the picture's bottom.
  struct Box {
    float left, top, right, bottom;
  };

  // Rotates a sub-view toward a box that the tracker reports. "subView" already follows this box,
  // or is -1 for a new box. Returns the sub-view that now follows the box, or -1 to make the
  // tracker forget the box.
  int RotateSubViewTowardBox(int subView, int window, bool hasObjectStopped, const Box& box);
  // Finds a sub-view that doesn't follow a moving object yet, and reserves it for a new object.
  // Returns the sub-view's index, or -1 if all sub-views already follow objects.
  int ReserveFreeSubView(int window);

  GLES_STRUCT& state_;
  std::unique_ptr<GPUMotionTracking> tracker_;
  int areaThreshold_ = 10;
  int missLimit_ = 85;
  std::array<std::atomic<bool>, kWindowCount> enabled_{};
  std::array<std::atomic<bool>, kWindowCount> needsReset_{};
  std::array<unsigned, kWindowCount> pictureCounts_{};
  std::array<std::array<bool, kMaxFollowingSubViews>, kWindowCount> isFollowingBox_{};
};
