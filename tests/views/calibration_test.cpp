// Tests the circles with which lenses are calibrated. They are drawn over the plain picture and
// must match it in windows of any shape.
#include <GLES2/gl2.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "test_gl/gl_context.h"
#include "view_surfaces.h"

namespace {

using test_support::Colour;
using test_support::Picture;

struct Span {
  int left = 100'000;
  int right = -1;
};

class CalibrationTest : public testing::TestWithParam<std::pair<int, int>> {
 protected:
  // Draws the window and returns from where to where its middle row has a certain colour.
  template <typename Condition>
  Span FindColour(const Condition& hasColour) {
    glClear(GL_COLOR_BUFFER_BIT);
    window_.Draw(surfaces_.ForWindows(), {0, 0, width_, height_});
    const Picture view = context_.ReadPixels();
    Span span;
    for (int x = 0; x < width_; ++x) {
      if (!hasColour(view.At(x, middle_))) continue;
      span.left = std::min(span.left, x);
      span.right = std::max(span.right, x);
    }
    return span;
  }
  Span FindOutline() {
    return FindColour([](Colour c) { return c.red > 180 && c.green < 80; });
  }

  void Drag(int fromX, int toX) {
    window_.DoTapOrMouseDown(fromX, middle_);
    window_.DoTapOrMouseMove(toX, middle_, 0);
    window_.DoTapOrMouseUp(toX, middle_, 0);
  }

  const int width_ = GetParam().first;
  const int height_ = GetParam().second;
  const int middle_ = height_ / 2;
  const test_support::GlContext context_{width_, height_};
  ViewSurfaces surfaces_{float(width_) / height_};
  ParametricManagerV2 window_;
};

}  // namespace

TEST_P(CalibrationTest, TheCircleMatchesTheLensAndFollowsThePointer) {
  constexpr int kRadius = 288;  // 0.8 times half the picture's height
  Picture picture(1280, 720);
  for (int y = 360 - kRadius; y < 360 + kRadius; ++y) {
    const auto halfWidth = static_cast<int>(std::sqrt(kRadius * kRadius - (y - 360) * (y - 360)));
    picture.Fill(640 - halfWidth, y, 2 * halfWidth, 1, {0, 200, 0});
  }
  window_.SetWindowWidthHeight(width_, height_);
  window_.LoadTexture(picture.width, picture.height, picture.rgba.data());
  const Span lens = FindColour([](Colour c) { return c.green > 100; });
  window_.EnableFactoryMode(1);
  window_.Set_FM_CircleOptions({0, 0, 0.8f}, 0);
  const Span outline = FindOutline();
  EXPECT_NEAR(outline.left, lens.left, 3);
  EXPECT_NEAR(outline.right, lens.right, 3);

  Drag(outline.right + 20, outline.right);  // begins outside the circle, so nothing moves
  EXPECT_EQ(window_.Get_FM_CircleOptions(0)->x, 0);
  Drag(outline.right - 20, outline.right - 60);
  EXPECT_NEAR(FindOutline().left, outline.left - 40, 2);
}
INSTANTIATE_TEST_SUITE_P(Windows, CalibrationTest,
                         testing::Values(std::pair{1344, 756}, std::pair{768, 576},
                                         std::pair{960, 384}));
