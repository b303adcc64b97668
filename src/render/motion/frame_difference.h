#pragma once

#include <array>

#include "render/gl/framebuffer.h"
#include "render/gl/mesh.h"
#include "render/gl/program.h"

constexpr int kMaxMotionWindows = 16;
constexpr int kMotionGridSize = 50;

// Stores for each of the 50 x 50 blocks of a picture whether the block has changed. The first index
// is the row, counted from the bottom; the second index is the column.
using ChangedBlocks = std::array<std::array<bool, kMotionGridSize>, kMotionGridSize>;

// Compares each window's picture with the window's previous picture, on the GPU. The pictures are
// divided into 50 x 50 blocks, and only one pixel of each block is compared.
class FrameDifference {
 public:
  FrameDifference();
  bool CanComparePictures() const { return blocks_.IsComplete(); }

  // Returns which blocks have changed since the window's previous picture. For a window's first
  // picture, returns no changes. Changes OpenGL's viewport and clear colour.
  ChangedBlocks CompareWithPreviousPicture(const gl::Picture& picture, int window);
  ChangedBlocks CompareWithPreviousPicture(int width, int height, const void* rgba, int window);
  // After this call, the window's next picture isn't compared with an older one.
  void ForgetPreviousPicture(int window) { previousSamples_[window] = {}; }

 private:
  gl::Program program_;
  const gl::Uniform sPrevTexture_{program_, "sPrevTexture"};
  const gl::Mesh quad_ = gl::Quad(2, 1);
  const gl::Framebuffer blocks_{kMotionGridSize, kMotionGridSize};
  gl::Texture picture_;  // stores pictures that are passed as RGBA pixels
  std::array<gl::Texture, kMaxMotionWindows> previousSamples_;
};
