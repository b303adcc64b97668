#pragma once

#include <array>

#include "render/gl/framebuffer.h"
#include "render/gl/mesh.h"
#include "render/gl/program.h"

constexpr int kMotionWindows = 16;
constexpr int kMotionGrid = 50;

// Which of 50 x 50 blocks of a picture have changed, by row and column. Row 0 is the bottom one.
using ChangedBlocks = std::array<std::array<bool, kMotionGrid>, kMotionGrid>;

// Compares the pictures of each window on the GPU: one sample a block. Of a picture that has been
// compared only these samples are kept.
class FrameDifference {
 public:
  FrameDifference();
  bool IsComplete() const { return blocks_.IsComplete(); }

  // A picture against the window's picture before; nothing has changed in a first one. Viewport and
  // clear colour are changed afterwards.
  ChangedBlocks Compare(const gl::Picture& picture, int window);
  ChangedBlocks Compare(int width, int height, const void* rgba, int window);
  void Forget(int window) { before_[window] = {}; }  // its next picture is a first one

 private:
  gl::Program program_;
  const gl::Uniform sPrevTexture_{program_, "sPrevTexture"};
  const gl::Mesh quad_ = gl::Quad(2, 1);
  const gl::Framebuffer blocks_{kMotionGrid, kMotionGrid};
  gl::Texture picture_;  // for pixels
  std::array<gl::Texture, kMotionWindows> before_;
};
