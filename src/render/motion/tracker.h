#pragma once

#include <array>
#include <memory>
#include <vector>

#include "render/motion/frame_difference.h"

// Hears of a moving box. Its edges are blocks of a 50 x 50 grid over the picture, all inclusive,
// with the rows counted from the picture's bottom. `slot` is -1 for a new box; the result becomes
// the box's slot, and a negative result ends the box.
using MotionTrackingCallback = int (*)(int slot, int window, void* user, bool lost, float left,
                                       float top, float right, float bottom, float gridWidth,
                                       float gridHeight);

struct MovingBox {
  int left, top, right, bottom;  // blocks, all inclusive; top is the lowest row
  int slot = -1;
  int misses = 0;  // comparisons in a row without a match
};

// Finds what moves in the pictures of windows 0 to 15 and follows it. It belongs to the thread that
// has the GL context, and calls back there.
class GPUMotionTracking {
 public:
  // Needs the GL context. Nothing is tracked until it has succeeded.
  bool InitFBO();

  // Takes a window's RGBA picture; RenderFBO then compares it with that window's picture before
  // and reports the window's boxes. RenderFBO changes viewport and clear colour.
  void LoadTexture(int width, int height, unsigned format, void* pixels, int window);
  void RenderFBO(int window);

  MotionTrackingCallback callback = nullptr;
  void* user = nullptr;
  int areaThreshold = 10;  // changed blocks that a box needs
  int missLimit = 85;      // a box with more misses is lost

 private:
  void Follow(const ChangedBlocks& changed, std::vector<MovingBox>* boxes) const;
  int Report(const MovingBox& box, int window, bool lost) const;

  std::unique_ptr<FrameDifference> difference_;
  int loadedWindow_ = -1;
  std::array<std::vector<MovingBox>, kMotionWindows> boxes_;
};
