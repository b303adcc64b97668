// Finds what moves in the pictures of up to 16 windows and follows it.
#pragma once

#include <array>
#include <memory>
#include <vector>

// Hears of a moving box: its edges are cells of a 50 x 50 grid over the picture, all inclusive,
// with the rows counted from the picture's bottom. `slot` is -1 for a new box; the result becomes
// the box's slot, and a negative result ends the box.
using MotionTrackingCallback = int (*)(int slot, int window, void* user, bool lost, float left,
                                       float top, float right, float bottom, float gridWidth,
                                       float gridHeight);

class FrameDifference;

// Belongs to the thread that has the GL context; so does its callback.
class GPUMotionTracking {
 public:
  GPUMotionTracking();
  ~GPUMotionTracking();

  // Needs the GL context; until it has succeeded, nothing is tracked.
  bool InitFBO();

  // A window's RGBA picture, then its comparison with that window's picture before.
  void LoadTexture(int width, int height, unsigned format, void* pixels, int window);
  bool RenderFBO(int window);

  MotionTrackingCallback callback = nullptr;
  void* user = nullptr;
  int areaThreshold = 10;  // cells that a box needs
  int missLimit = 85;      // comparisons without a match after which a box is lost

 private:
  struct Box;

  std::unique_ptr<FrameDifference> difference_;
  std::array<std::vector<Box>, 16> boxes_;
};
