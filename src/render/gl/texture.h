#pragma once

#include "render/gl/object.h"

namespace gl {

// A texture that its owner fills with pictures.
class Texture {
 public:
  // Copies a picture into the texture. The rows must not have padding. In the format GL_RGB a pixel
  // is a 16-bit word (5 bits red, 6 green, 5 blue); the other formats have a byte per channel. If
  // `pixels` is null, the texture gets this size, but its content is undefined.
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
