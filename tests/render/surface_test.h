// Surfaces in front of a test: an off-screen view of 240 x 240 pixels, the window they are drawn
// for, and pixels as letters.
#pragma once

#include <GLES2/gl2.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "render/surface.h"
#include "render/surface_owner.h"
#include "test_gl/gl_context.h"

using test_support::Colour;
using test_support::Letter;
using test_support::Picture;

// The letters at each x of each row; rows are counted from the bottom, as GL does. Where the
// expected text has a dot, the pixel stands too near to an edge: it gives a dot as well.
std::string Letters(const Picture& view, const std::vector<int>& columns,
                    const std::vector<int>& rows, const std::string& expected);

// The letters of a column from below, each with the row where it begins: "k0 R101 k103". Where
// colours mix there are none.
std::string Column(const Picture& view, int x);

// Where the pixels of a letter stand, from the view's bottom left corner.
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
  // A window's one-lens views are drawn in two passes, each with one side of the mesh.
  void DrawBothSides(ISurface& surface) const;

  SurfaceOwner window_{256, 256, 60};
  const test_support::GlContext context_;
};
