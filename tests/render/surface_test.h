// Helpers for tests that draw surfaces: a fixture with an off-screen view, and functions that
// convert the colours of pixels to letters.
#pragma once

#include <GLES2/gl2.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "render/surface.h"
#include "render/window_info.h"
#include "test_gl/gl_context.h"

using test_support::Colour;
using test_support::ColourLetter;
using test_support::Picture;

// Returns the colours at the given columns of the given rows as letters, with a blank between the
// rows. Rows are counted from the bottom, as in OpenGL. A dot in `expected` marks a pixel that is
// too close to an edge to be compared; the result has a dot at the same position.
std::string ColourLetters(const Picture& view, const std::vector<int>& columns,
                          const std::vector<int>& rows, const std::string& expected);

// Returns the colours in a column of pixels from bottom to top: a letter for each colour, followed
// by the row in which the colour begins, such as "k0 R101 k103". Mixed colours are left out.
std::string ColourRunsInColumn(const Picture& view, int x);

// The smallest rectangle that contains all pixels of a colour. Its edges are inclusive and are
// measured from the view's bottom left corner.
struct Bounds {
  int left, bottom, right, top;

  friend bool operator==(const Bounds&, const Bounds&) = default;
};
Bounds BoundsOf(char letter, const Picture& view);
void PrintTo(const Bounds& bounds, std::ostream* out);

class SurfaceTest : public testing::Test {
 protected:
  explicit SurfaceTest(int width = 240, int height = 240);
  ~SurfaceTest() override;

  void Clear() const;
  // Draws both sides of the surface's mesh, one after the other, as windows do for cameras with one
  // lens.
  void DrawBothSides(ISurface& surface) const;

  WindowInfo window_{256, 256, 60};
  const test_support::GlContext context_;
};
