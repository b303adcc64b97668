#pragma once

#include "render/gl/texture.h"

namespace gl {

// A texture to draw into.
class Framebuffer {
 public:
  // Where the GPU can't draw into a buffer of this size, the log tells and IsComplete() is false.
  Framebuffer(int width, int height);

  bool IsComplete() const { return complete_; }
  bool HasSize(int width, int height) const { return width == width_ && height == height_; }
  GLuint texture() const { return texture_.name(); }

  // From here on everything is drawn into the whole of this buffer, which is cleared to black.
  void Begin() const;
  // Back to framebuffer 0. Viewport and clear colour stay as Begin left them.
  void End() const { glBindFramebuffer(GL_FRAMEBUFFER, 0); }

 private:
  static void Delete(GLuint framebuffer) { glDeleteFramebuffers(1, &framebuffer); }
  Texture texture_;
  Object<Delete> framebuffer_;
  int width_ = 0;
  int height_ = 0;
  bool complete_ = false;
};

}  // namespace gl
