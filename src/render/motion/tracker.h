// Finds what moves in the pictures of windows 0 to 15 and follows it.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "render/motion/frame_difference.h"
#include "render/motion/gl_thread.h"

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

class GPUMotionTracking {
 public:
  // It belongs to the thread that has the GL context, and calls back there.
  GPUMotionTracking() = default;
  // It works, and calls back, on a thread of its own, whose context this function makes.
  explicit GPUMotionTracking(MakeGlContext makeContext);
  ~GPUMotionTracking();

  // Needs the GL context. Nothing is tracked until it has succeeded. A thread of its own does it by
  // itself.
  bool InitFBO();

  // Compares a window's RGBA picture with that window's picture before; RenderFBO then reports the
  // window's boxes. Viewport and clear colour are changed afterwards. With a thread of its own
  // LoadTexture returns when all that is done, and RenderFBO has nothing left to do.
  void LoadTexture(int width, int height, const void* rgba, int window);
  void RenderFBO(int window);
  // The same with a picture that this thread's context has already; not with a thread of its own.
  void LoadTexture(const gl::Picture& picture, int window);

  // What comes next in the window has nothing to do with what was there: its boxes end unreported.
  void Forget(int window);

  MotionTrackingCallback callback = nullptr;
  void* user = nullptr;
  int areaThreshold = 10;  // changed blocks that a box needs
  int missLimit = 85;      // a box with more misses is lost

 private:
  bool CanTrack(int window) const;
  void ReportBoxes(int window);
  void Follow(const ChangedBlocks& changed, std::vector<MovingBox>* boxes) const;
  int Report(const MovingBox& box, int window, bool lost) const;

  std::unique_ptr<FrameDifference> difference_;
  std::array<std::optional<ChangedBlocks>, kMotionWindows> changed_;  // not yet reported
  std::array<std::vector<MovingBox>, kMotionWindows> boxes_;
  std::unique_ptr<GlThread> thread_;
};
