#pragma once

#include "render/gl/texture.h"

namespace gl {

// A texture that can be drawn into.
class Framebuffer {
 public:
  // Creates the texture. If the GPU can't draw into a texture of this size, the error is logged and
  // IsComplete() returns false.
  Framebuffer(int width, int height);

  bool IsComplete() const { return complete_; }
  bool HasSize(int width, int height) const { return width == width_ && height == height_; }
  GLuint texture() const { return texture_.name(); }

  // Directs all further drawing into this texture, sets the viewport to its size and clears it to
  // black.
  void BindAndClear() const;
  // Directs further drawing to framebuffer 0 again. The viewport and the clear colour stay as
  // BindAndClear has set them.
  void Unbind() const { glBindFramebuffer(GL_FRAMEBUFFER, 0); }

 private:
  static void Delete(GLuint framebuffer) { glDeleteFramebuffers(1, &framebuffer); }
  Texture texture_;
  Object<Delete> framebuffer_;
  int width_ = 0;
  int height_ = 0;
  bool complete_ = false;
};

}  // namespace gl
