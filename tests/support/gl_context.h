// An off-screen OpenGL ES 2 context for tests that draw, on Mesa's software renderer: they need
// neither a display nor a GPU and see the same pixels everywhere.
#pragma once

#include <memory>
#include <string>

#include "test_support/test_video.h"

namespace test_support {

// Is current on the thread that makes it, as long as it lives. Framebuffer 0 is a real surface of
// this size, with 8-bit red, green, blue and alpha.
class GlContext {
 public:
  GlContext(int width, int height);
  ~GlContext();

  // What has been drawn into framebuffer 0.
  Picture Read() const;

 private:
  struct Egl;
  const std::unique_ptr<Egl> egl_;
  const int width_;
  const int height_;
};

// What a fisheye lens makes of four coloured quarters: top left red, top right green, bottom left
// blue, bottom right yellow. The lens's circle stands in the middle with a radius of 120/256 of the
// height. Its inner half is bright, the outer half dark; around it the picture is dark magenta.
Picture CompassPicture(int width, int height);

// r, g, b, y(ellow), m(agenta), w(hite) for colours at half their brightness, capitals for full
// brightness, k for black and ? for anything else.
char Letter(Colour colour);

// With linear filters, clamped to its edges. Whoever asks for it deletes it.
unsigned MakeTexture(const Picture& picture);

void SavePng(const Picture& picture, const std::string& path);

}  // namespace test_support
