#pragma once

#include "render/gl/object.h"

namespace gl {

// A texture that its owner fills with pictures.
class Texture {
 public:
  // Copies a picture into the texture. The rows must not have padding. GL_RGB means 16 bits per
  // pixel (5 red, 6 green, 5 blue); the other formats have a byte per channel. If `pixels` is null,
  // only sets the texture's size.
  void Load(int width, int height, GLenum format, const void* pixels);

  GLuint name() const { return texture_.name(); }

 private:
  static void Delete(GLuint texture) { glDeleteTextures(1, &texture); }
  Object<Delete> texture_;
  int width_ = 0;
  int height_ = 0;
  GLenum format_ = 0;
};

}  // namespace gl
