#include "display/motion_follower.h"

#include "base/log.h"
#include "display/render_state.h"

namespace {

constexpr int kPicturesPerCheck = 3;
constexpr float kGridSize = 50;

// Returns how many moving objects can be followed at the same time in this layout.
int MaxFollowedBoxes(int layoutId) {
  const ViewLayout* layout = FindLayout(layoutId);
  return layout ? layout->rotatableCount : 0;
}

}  // namespace

void MotionFollower::SetEnabled(int window, bool enabled) {
  if (!IsValidWindow(window)) return;
  if (enabled && !enabled_[window]) needsReset_[window] = true;
  enabled_[window] = enabled;
}

void MotionFollower::SetOptions(int areaThreshold, int missLimit) {
  areaThreshold_ = areaThreshold;
  missLimit_ = missLimit;
  if (!tracker_) return;
  tracker_->areaThreshold = areaThreshold;
  tracker_->missLimit = missLimit;
}

void MotionFollower::CreateTracker() {
  isSlotUsed_ = {};
  tracker_ = std::make_unique<GPUMotionTracking>();
  tracker_->areaThreshold = areaThreshold_;
  tracker_->missLimit = missLimit_;
  tracker_->user = this;
  tracker_->callback = [](int slot, int window, void* user, bool lost, float left, float top,
                          float right, float bottom, float, float) {
    return static_cast<MotionFollower*>(user)->OnBoxMoved(slot, window, lost,
                                                          {left, top, right, bottom});
  };
  tracker_->InitFBO();
}

void MotionFollower::OnNewPicture(int window) {
  if (pictureCounts_[window]++ % kPicturesPerCheck != 0 || !enabled_[window]) return;
  const gl::Picture picture = state_.GetWindow(window).CameraPicture();
  if (!picture) return;  // another thread has just removed the picture
  if (needsReset_[window].exchange(false)) {
    tracker_->ResetWindow(window);
    isSlotUsed_[window] = {};
  }
  tracker_->LoadTexture(picture, window);
  tracker_->RenderFBO(window);
}

void MotionFollower::OnVideoClosed(int window) {
  needsReset_[window] = true;
}

int MotionFollower::ReserveFreeSlot(int window) {
  for (int slot = 0; slot < kSlotsPerWindow; ++slot) {
    if (isSlotUsed_[window][slot]) continue;
    isSlotUsed_[window][slot] = true;
    return slot;
  }
  return -1;
}

int MotionFollower::OnBoxMoved(int slot, int window, bool isLost, const Box& box) {
  base::pluginLog(base::kLogTrace, "OnMotionTracking.......");
  if (!isLost && slot < 0) slot = ReserveFreeSlot(window);
  if (slot < 0) return -1;
  ParametricManagerV2& view = state_.GetWindow(window);
  const int mode = view.GetScreenMode();
  if (isLost || slot >= MaxFollowedBoxes(mode)) {
    isSlotUsed_[window][slot] = false;
    return -1;
  }

  constexpr float kCloseEnough = 3;
  if (mode == kHemisphere && view.GetVector(VectorKind::kPosition, false, 0).z < kCloseEnough) {
    view.SetVector(VectorKind::kPosition, {0, 0, kCloseEnough}, false, 0);
  }
  view.SetVector(VectorKind::kScale, {1, 1, 1}, false, slot);
  const Vector2<float> middle{(box.left + box.right + 1) / 2 / kGridSize,
                              1 - (box.top + box.bottom + 1) / 2 / kGridSize};
  view.DoUpdateFrame(middle, slot, state_.InstallMode(window) > 0);
  return slot;
}
