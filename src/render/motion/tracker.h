// Finds moving objects in the pictures of windows 0 to 15 and tracks them.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "render/motion/frame_difference.h"
#include "render/motion/gl_thread.h"

// Called with the position of a moving object: a box in a grid of 50 x 50 blocks over the picture.
// Rows are counted from the picture's bottom, so `top` is less than `bottom`.
//
// Return any number from 0 on to identify the object. Later reports of the same object pass this
// number as `slot`, which is -1 in the first report. Return a negative number to stop tracking the
// object. `lost` is true in the last report.
using MotionTrackingCallback = int (*)(int slot, int window, void* user, bool lost, float left,
                                       float top, float right, float bottom, float gridWidth,
                                       float gridHeight);

struct MovingBox {
  int left, top, right, bottom;  // the box's edges in blocks; rows are counted from the bottom
  int slot = -1;                 // identifies the object in calls of MotionTrackingCallback
  int misses = 0;                // comparisons since the object last moved
};

class GPUMotionTracking {
 public:
  // Creates a tracker without a thread of its own. All its functions must be called on the thread
  // that has the GL context. The callback runs on that thread too.
  GPUMotionTracking() = default;
  // Creates a tracker with its own thread, on which `makeContext` creates a GL context. The
  // callback runs on this thread.
  explicit GPUMotionTracking(MakeGlContext makeContext);
  ~GPUMotionTracking();

  // Prepares the tracker. Nothing is tracked until this has returned true. A tracker with its own
  // thread calls this itself.
  bool InitFBO();

  // LoadTexture compares a window's new RGBA picture with the previous one. RenderFBO then reports
  // the moving objects to the callback. If the tracker has its own thread, LoadTexture also reports
  // the objects, and RenderFBO does nothing.
  //
  // LoadTexture changes OpenGL's viewport and clear colour.
  void LoadTexture(int width, int height, const void* rgba, int window);
  void RenderFBO(int window);
  // Does the same as the LoadTexture above for a picture that is already in textures of the current
  // GL context. Does nothing if the tracker has its own thread.
  void LoadTexture(const gl::Picture& picture, int window);

  // Removes all boxes of a window without reporting them. Call this when the window is about to
  // show another video, whose pictures must not be compared with the old ones.
  void ForgetMovingObjects(int window);

  MotionTrackingCallback callback = nullptr;
  void* user = nullptr;
  int areaThreshold = 10;  // boxes with fewer changed blocks are ignored
  int missLimit = 85;      // a box is lost after more than this many comparisons without movement

 private:
  bool CanTrack(int window) const;
  void ReportMovingBoxes(int window);
  void UpdateMovingBoxes(const ChangedBlocks& changedBlocks, std::vector<MovingBox>* boxes) const;
  int ReportMovingBox(const MovingBox& box, int window, bool isLost) const;

  std::unique_ptr<FrameDifference> difference_;
  // Changes that LoadTexture has found and RenderFBO hasn't handled yet.
  std::array<std::optional<ChangedBlocks>, kMaxMotionWindows> changedBlocks_;
  std::array<std::vector<MovingBox>, kMaxMotionWindows> boxes_;
  std::unique_ptr<GlThread> thread_;
};
