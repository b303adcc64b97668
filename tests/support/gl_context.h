// An off-screen OpenGL ES 2 context for tests that draw. It uses Mesa's software renderer, so the
// tests need neither a display nor a GPU and get the same pixels on every machine.
#pragma once

#include <memory>
#include <string>

#include "test_support/test_video.h"

namespace test_support {

// The context is current on the thread that creates it, until it is destroyed. Framebuffer 0 has
// the given size in pixels, with 8 bits each for red, green, blue and alpha.
class GlContext {
 public:
  GlContext(int width, int height);
  ~GlContext();

  // Returns the picture that has been drawn into framebuffer 0.
  Picture ReadPixels() const;

 private:
  struct Egl;
  const std::unique_ptr<Egl> egl_;
  const int width_;
  const int height_;
};

// Returns a test picture that looks like the picture of a fisheye lens. In the middle is a circle
// with a radius of 120/256 of the picture's height. The circle has four quarters: red (top left),
// green (top right), blue (bottom left) and yellow (bottom right). They are bright up to half the
// radius and dark beyond it. Everything outside the circle is dark magenta.
Picture CompassPicture(int width, int height);

// Returns a letter for a colour: r, g, b, y(ellow), m(agenta) or w(hite) for half brightness, the
// capital letter for full brightness, k for black, and ? for any other colour.
char ColourLetter(Colour colour);

// Creates a texture with linear filters that is clamped to its edges. The caller must delete it.
unsigned CreateTexture(const Picture& picture);

void SavePng(const Picture& picture, const std::string& path);

}  // namespace test_support
