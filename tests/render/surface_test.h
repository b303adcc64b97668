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

struct TestWindow : SurfaceOwner {
  int pictureWidth = 256;
  int pictureHeight = 256;
  float viewAngle = 60;

  void GetWindowWH(int* width, int* height) override { *width = *height = 240; }
  void GetPictureWH(int* width, int* height) override {
    *width = pictureWidth;
    *height = pictureHeight;
  }
  float GetViewAngle() override { return viewAngle; }
  bool GetLogoLoading() override { return false; }
  void GetLogo(unsigned* texture, int* width, int* height) override {
    *texture = 0;
    *width = *height = 0;
  }
};

// The letters at each x of each row; rows are counted from the bottom, as GL does. Where the
// expected text has a dot, the pixel stands too near to an edge: it gives a dot as well.
std::string Letters(const Picture& view, const std::vector<int>& columns,
                    const std::vector<int>& rows, const std::string& expected);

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

  TestWindow window_;
  const test_support::GlContext context_;
};
