#pragma once

#include <array>

#include "render/gl/framebuffer.h"
#include "render/gl/mesh.h"
#include "render/gl/program.h"

constexpr int kMaxMotionWindows = 16;
constexpr int kMotionGridSize = 50;

// Says for each of the 50 x 50 blocks of a picture whether it has changed. The first index is the
// row, counted from the bottom; the second index is the column.
using ChangedBlocks = std::array<std::array<bool, kMotionGridSize>, kMotionGridSize>;

// Compares each window's picture with its previous picture, on the GPU. It compares one pixel of
// each block, and keeps only these pixels for the next comparison.
class FrameDifference {
 public:
  FrameDifference();
  bool CanCompare() const { return blocks_.IsComplete(); }

  // Returns the blocks that have changed since the window's previous picture; none for the window's
  // first picture. Changes OpenGL's viewport and clear colour.
  ChangedBlocks CompareWithPrevious(const gl::Picture& picture, int window);
  ChangedBlocks CompareWithPrevious(int width, int height, const void* rgba, int window);
  // Makes the window's next picture count as its first.
  void ForgetPreviousPicture(int window) { previousSamples_[window] = {}; }

 private:
  gl::Program program_;
  const gl::Uniform sPrevTexture_{program_, "sPrevTexture"};
  const gl::Mesh quad_ = gl::Quad(2, 1);
  const gl::Framebuffer blocks_{kMotionGridSize, kMotionGridSize};
  gl::Texture picture_;  // receives pictures that are passed as RGBA pixels
  std::array<gl::Texture, kMaxMotionWindows> previousSamples_;
};
