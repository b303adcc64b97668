/*
 * Sends every third picture of a window to the motion tracker and turns one sub-view toward the
 * middle of each box that the tracker reports through its callback. The number that the callback
 * returns ties a box to its sub-view, and isFollowingBox_ records which sub-views are taken.
 * Requests to start afresh only set needsReset_; the next examined picture carries them out.
 */
#include "display/motion_follower.h"

#include "base/log.h"
#include "display/render_state.h"

namespace {

constexpr int kPicturesPerCheck = 3;
constexpr float kGridSize = 50;

// Returns how many moving objects the sub-views of this layout can follow at the same time.
int MaxFollowedBoxes(int layoutId) {
  const ViewLayout* layout = FindLayout(layoutId);
  return layout ? layout->rotatableCount : 0;
}

}  // namespace

void MotionFollower::EnableMotionFollowing(int window, bool enabled) {
  if (!IsValidWindow(window)) return;
  // Only a change from off to on asks for a reset, so enabling twice doesn't interrupt the
  // sub-views that already follow a box.
  if (enabled && !enabled_[window]) needsReset_[window] = true;
  enabled_[window] = enabled;
}

void MotionFollower::SetTrackerOptions(int areaThreshold, int missLimit) {
  areaThreshold_ = areaThreshold;
  missLimit_ = missLimit;
  if (!tracker_) return;
  tracker_->areaThreshold = areaThreshold;
  tracker_->missLimit = missLimit;
}

void MotionFollower::CreateMotionTracker() {
  // The new tracker knows no boxes, so it would never release sub-views that were reserved for
  // boxes of the old one.
  isFollowingBox_ = {};
  tracker_ = std::make_unique<GPUMotionTracking>();
  tracker_->areaThreshold = areaThreshold_;
  tracker_->missLimit = missLimit_;
  tracker_->user = this;
  tracker_->callback = [](int slot, int window, void* user, bool lost, float left, float top,
                          float right, float bottom, float, float) {
    return static_cast<MotionFollower*>(user)->RotateSubViewTowardBox(slot, window, lost,
                                                                      {left, top, right, bottom});
  };
  tracker_->InitFBO();
}

void MotionFollower::TrackMotionInNewPicture(int window) {
  // The counter also advances while following is off. Counts 0, 3 and 6 pass, which are the first,
  // fourth and seventh picture.
  if (pictureCounts_[window]++ % kPicturesPerCheck != 0 || !enabled_[window]) return;
  const gl::Picture picture = state_.GetWindow(window).CameraPicture();
  if (!picture) return;  // another thread has just removed the picture
  // This comes after the check for a picture, so that a missing picture doesn't use up the
  // request. The tracker's boxes and the reservations must be cleared together.
  if (needsReset_[window].exchange(false)) {
    tracker_->ForgetMovingObjects(window);
    isFollowingBox_[window] = {};
  }
  tracker_->LoadTexture(picture, window);
  tracker_->RenderFBO(window);
}

void MotionFollower::ResetMotionTracking(int window) {
  needsReset_[window] = true;
}

int MotionFollower::ReserveFreeSubView(int window) {
  for (int subView = 0; subView < kMaxFollowingSubViews; ++subView) {
    if (isFollowingBox_[window][subView]) continue;
    isFollowingBox_[window][subView] = true;
    return subView;
  }
  return -1;
}

int MotionFollower::RotateSubViewTowardBox(int subView, int window, bool hasObjectStopped,
                                           const Box& box) {
  base::pluginLog(base::kLogTrace, "OnMotionTracking.......");
  if (!hasObjectStopped && subView < 0) subView = ReserveFreeSubView(window);
  if (subView < 0) return -1;
  ParametricManagerV2& view = state_.GetWindow(window);
  const int mode = view.GetScreenMode();
  // ReserveFreeSubView doesn't know the layout, so a surplus reservation is undone here. If the
  // layout can rotate 3 sub-views, a fourth box gets index 3 and is rejected. This also releases
  // sub-views after a change to a smaller layout.
  if (hasObjectStopped || subView >= MaxFollowedBoxes(mode)) {
    isFollowingBox_[window][subView] = false;
    return -1;
  }

  constexpr float kCloseEnough = 3;
  if (mode == kHemisphere &&
      view.GetTransformVector(VectorKind::kPosition, false, 0).z < kCloseEnough) {
    view.SetTransformVector(VectorKind::kPosition, {0, 0, kCloseEnough}, false, 0);
  }
  view.SetTransformVector(VectorKind::kScale, {1, 1, 1}, false, subView);
  // Converts blocks to a range of 0 to 1. A box with left = right = 24 has its middle at 24.5
  // blocks, or 0.49. The vertical value is subtracted from 1 because the rows count from the
  // bottom.
  const Vector2<float> middle{(box.left + box.right + 1) / 2 / kGridSize,
                              1 - (box.top + box.bottom + 1) / 2 / kGridSize};
  view.DoUpdateFrame(middle, subView, state_.InstallMode(window) > 0);
  return subView;
}
