/*
 * Creates a texture with a framebuffer around it and prepares it for drawing.
 */
#include "render/gl/framebuffer.h"

#include "base/log.h"

namespace gl {

Framebuffer::Framebuffer(int width, int height) : width_(width), height_(height) {
  texture_.Load(width, height, GL_RGBA, nullptr);
  GLuint name = 0;
  glGenFramebuffers(1, &name);
  framebuffer_ = Object<Delete>(name);
  glBindFramebuffer(GL_FRAMEBUFFER, name);
  glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture_.name(), 0);
  // The check applies to the framebuffer that is bound, so it must come before framebuffer 0 is
  // bound again.
  complete_ = glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
  glBindFramebuffer(GL_FRAMEBUFFER, 0);
  if (!complete_) {
    base::pluginLog(base::kLogResult, "Framebuffer of %d x %d is not complete", width, height);
  }
}

void Framebuffer::BindAndClear() const {
  glBindFramebuffer(GL_FRAMEBUFFER, framebuffer_.name());
  // The viewport doesn't belong to the framebuffer object, so binding alone would keep the
  // previous size.
  glViewport(0, 0, width_, height_);
  glClearColor(0, 0, 0, 1);
  glClear(GL_COLOR_BUFFER_BIT);
}

}  // namespace gl
