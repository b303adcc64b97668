/*
 * Creates a texture at the first load and reuses its storage as long as the size and format stay
 * the same.
 */
#include "render/gl/texture.h"

namespace gl {
namespace {

GLenum PixelType(GLenum format) {
  return format == GL_RGB ? GL_UNSIGNED_SHORT_5_6_5 : GL_UNSIGNED_BYTE;
}

}  // namespace

void Texture::Load(int width, int height, GLenum format, const void* pixels) {
  const bool fits = width == width_ && height == height_ && format == format_;
  if (!texture_.name()) {
    GLuint name = 0;
    glGenTextures(1, &name);
    texture_ = Object<Delete>(name);
    glBindTexture(GL_TEXTURE_2D, name);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    // The default filter needs mipmaps, which are never loaded here.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  } else {
    glBindTexture(GL_TEXTURE_2D, texture_.name());
  }
  // With the default alignment of 4, OpenGL would expect a row of 3 luminance bytes to take up 4.
  glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  if (fits && pixels) {
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, format, PixelType(format), pixels);
  } else {
    // Also taken for null pixels, since glTexSubImage2D can't work without data.
    glTexImage2D(GL_TEXTURE_2D, 0, format, width, height, 0, format, PixelType(format), pixels);
  }
  glBindTexture(GL_TEXTURE_2D, 0);
  width_ = width;
  height_ = height;
  format_ = format;
}

}  // namespace gl
