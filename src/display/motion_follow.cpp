/*
 * Turns the sub-views of a window towards moving objects in its pictures. OnPicture passes every
 * third picture to the tracker, whose callback leads to OnMotion. That gives a new object a slot,
 * aims the sub-view of the same number and returns the slot, or -1 if the object isn't followed.
 * RestoreContext creates the tracker, so it must run before an enabled window gets pictures.
 */
#include "display/motion_follow.h"

#include "base/log.h"
#include "display/render_state.h"

namespace {

constexpr int kPicturesPerCheck = 3;
constexpr float kGridSize = 50;

// Returns how many moving objects a window can follow at once with this kind of view.
int FollowedBoxes(int layoutId) {
  const ViewLayout* layout = FindLayout(layoutId);
  return layout ? layout->turning : 0;
}

}  // namespace

void MotionFollow::Enable(int window, bool on) {
  if (!IsWindow(window)) return;
  // Enabling a window that is already enabled keeps its slots. The reset itself happens in
  // OnPicture.
  if (on && !enabled_[window]) beginsAnew_[window] = true;
  enabled_[window] = on;
}

void MotionFollow::SetOptions(int areaThreshold, int missLimit) {
  areaThreshold_ = areaThreshold;
  missLimit_ = missLimit;
  // Without a tracker, the values are just stored, and RestoreContext applies them later.
  if (!tracker_) return;
  tracker_->areaThreshold = areaThreshold;
  tracker_->missLimit = missLimit;
}

void MotionFollow::RestoreContext() {
  slotsUsed_ = {};
  tracker_ = std::make_unique<GPUMotionTracking>();
  tracker_->areaThreshold = areaThreshold_;
  tracker_->missLimit = missLimit_;
  tracker_->user = this;
  tracker_->callback = [](int slot, int window, void* user, bool lost, float left, float top,
                          float right, float bottom, float, float) {
    return static_cast<MotionFollow*>(user)->OnMotion(slot, window, lost,
                                                      {left, top, right, bottom});
  };
  tracker_->InitFBO();
}

void MotionFollow::OnPicture(int window) {
  // The count also rises while following is off. Pictures 0, 3, 6 and so on are checked.
  if (pictures_[window]++ % kPicturesPerCheck != 0 || !enabled_[window]) return;
  const gl::Picture picture = state_.Window(window).CameraPicture();
  if (!picture) return;  // another thread has just removed the picture
  if (beginsAnew_[window].exchange(false)) {
    tracker_->Forget(window);
    slotsUsed_[window] = {};
  }
  tracker_->LoadTexture(picture, window);
  tracker_->RenderFBO(window);
}

void MotionFollow::OnClosed(int window) {
  beginsAnew_[window] = true;
}

int MotionFollow::TakeSlot(int window) {
  for (int slot = 0; slot < kSlots; ++slot) {
    if (slotsUsed_[window][slot]) continue;
    slotsUsed_[window][slot] = true;
    return slot;
  }
  return -1;
}

int MotionFollow::OnMotion(int slot, int window, bool lost, const Box& box) {
  base::pluginLog(base::kLogTrace, "OnMotionTracking.......");
  // A negative slot means that the object has none yet.
  if (!lost && slot < 0) slot = TakeSlot(window);
  if (slot < 0) return -1;
  ParametricManagerV2& view = state_.Window(window);
  const int mode = view.GetScreenMode();
  // If the layout follows two objects, slots 0 and 1 are kept, while slot 2 is freed again at
  // once. An unknown layout follows none.
  if (lost || slot >= FollowedBoxes(mode)) {
    slotsUsed_[window][slot] = false;
    return -1;
  }

  constexpr float kCloseEnough = 3;
  if (mode == kHemisphere && view.GetVector(Moved::kPosition, false, 0).z < kCloseEnough) {
    view.SetVector(Moved::kPosition, {0, 0, kCloseEnough}, false, 0);
  }
  view.SetVector(Moved::kScale, {1, 1, 1}, false, slot);
  // Converts the box's centre from grid cells to fractions of the picture, with y flipped. Columns
  // 10 to 19 give (10 + 19 + 1) / 2 / 50 = 0.3, and rows 5 to 14 give 1 - 0.2 = 0.8.
  const Vector2<float> middle{(box.left + box.right + 1) / 2 / kGridSize,
                              1 - (box.top + box.bottom + 1) / 2 / kGridSize};
  view.DoUpdateFrame(middle, slot, state_.InstallMode(window) > 0);
  return slot;
}
