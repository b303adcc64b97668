#pragma once

#include "render/gl/object.h"

namespace gl {

// A texture that its owner fills with pictures.
class Texture {
 public:
  // Rows have no padding. GL_RGB pixels are words of 5, 6 and 5 bits, those of other formats bytes;
  // null leaves the picture undefined. A picture of the same size and format is written in place.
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
