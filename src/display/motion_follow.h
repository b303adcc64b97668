// Turns fisheye views after what moves in the picture.
#pragma once

#include <array>
#include <atomic>
#include <memory>

#include "display_api.h"
#include "render/motion/tracker.h"

// The tracker reports moving boxes; each box that a window can follow gets one of its sub-views.
class MotionFollow {
 public:
  explicit MotionFollow(GLES_STRUCT& state) : state_(state) {}

  bool IsEnabled(int window) const { return enabled_[window]; }

  void Enable(int window, bool on);
  void SetOptions(int areaThreshold, int missLimit);

  // Main thread: what lives in the GL context goes with it and is made anew for the next one.
  void ForgetContext() { tracker_.reset(); }
  void RestoreContext();
  void OnPicture(int window);  // it shows a new one
  void OnClosed(int window);   // the next one may come from another camera

 private:
  static constexpr int kSlots = 5;  // the layout with most sub-views that can follow

  struct Box {  // edges in cells of the tracker's grid, rows from the picture's bottom
    float left, top, right, bottom;
  };

  int OnMotion(int slot, int window, bool lost, const Box& box);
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
