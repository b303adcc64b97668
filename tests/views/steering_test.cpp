// Tests how a click on an overview turns the selected view, where the overview marks that view, and
// how views follow a point.
#include <GLES2/gl2.h>
#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "test_gl/gl_context.h"
#include "view_surfaces.h"

namespace {

using test_support::Colour;
using test_support::Picture;

struct Point {
  int x, y;
};

// Returns the middle of the pixels that have a certain colour, within a part of the picture.
// Returns -1, -1 if there are none.
Point MiddleOf(const Picture& view, int left, int top, int right, int bottom,
               const std::function<bool(Colour)>& hasColour) {
  int64_t count = 0, x = 0, y = 0;
  for (int row = top; row < bottom; ++row) {
    for (int column = left; column < right; ++column) {
      if (!hasColour(view.At(column, row))) continue;
      ++count;
      x += column;
      y += row;
    }
  }
  return count ? Point{int(x / count), int(y / count)} : Point{-1, -1};
}

bool IsWhite(Colour c) {
  return c.green > 128;
}
bool IsRed(Colour c) {
  return c.red > 200 && c.green == 0;
}

}  // namespace

TEST(SteeringTest, AClickOnTheRoundOverviewGivesTheRightPanAndTilt) {
  // The overview's middle is at 200, 150. Its radius is 150 pixels.
  const struct {
    float x, y, fieldOfView;
    float tilt, pan;
  } kPoints[] = {
      {300, 150, 60, 53.81f, -90},  // the view looks 12 degrees past the point
      {100, 150, 60, 53.81f, 90},  {201, 50, 60, 53.81f, -0.57f},
      {230, 150, 60, 11.54f, -90},  // near the middle, the view looks exactly at the point
      {340, 150, 90, 45, -90},      // the tilt is limited, so that the view stays on the picture
      {590, 150, 60, 60, -90},      // a point outside the overview
  };
  for (const auto& point : kPoints) {
    const auto rotation =
        RotationTowardHemispherePoint({point.x, 600, point.y, 450}, point.fieldOfView);
    ASSERT_TRUE(rotation);
    EXPECT_NEAR(rotation->x, point.tilt, 0.01) << point.x << ", " << point.y;
    EXPECT_NEAR(rotation->z, point.pan, 0.01) << point.x << ", " << point.y;
  }
  EXPECT_FALSE(RotationTowardHemispherePoint({200, 600, 150, 450}, 60));
}

TEST(SteeringTest, ADragBeyondThePanoramaStripKeepsTheTiltInRange) {
  const struct {
    float y, tilt;
  } kPoints[] = {{100, 100}, {300, 100}, {375, 55}, {450, 10}, {700, 10}};
  for (const auto& [y, tilt] : kPoints) {
    EXPECT_NEAR(RotationTowardPanoramaPoint({0, 600, y, 450}).x, tilt, 0.01) << y;
  }
}

// Clicks on a white dot in the panorama strip. Afterwards the dot must be in the middle of the
// small view.
TEST(SteeringTest, AClickOnThePanoramaStripTurnsTheSelectedViewToThatPoint) {
  Picture dotted(512, 512);
  dotted.Fill(396, 312, 13, 13, {255, 255, 255});
  for (const auto& [width, height] : {std::pair{600, 600}, {720, 480}, {960, 540}, {960, 384}}) {
    const test_support::GlContext context(width, height);
    ViewSurfaces surfaces(float(width) / height);
    ParametricManagerV2 window;
    window.SetWindowWidthHeight(width, height);
    window.LoadTexture(dotted.width, dotted.height, dotted.rgba.data());
    window.SetFishEyeParameter(256, 256, 240, 0, 0, 0, 0);
    window.SwitchMode(kTwoViewsAndStrip, false);
    // Rotate the view first, as a cruise (an automatic movement) may have done. The click must
    // replace this rotation.
    window.SetTransformVector(VectorKind::kRotation, {60, 50, 0}, false, 0);
    const auto draw = [&] {
      glClearColor(0, 0, 0, 1);
      glClear(GL_COLOR_BUFFER_BIT);
      window.Draw(surfaces.ForWindows(), {0, 0, width, height});
      return context.ReadPixels();
    };

    const int stripTop = height * 2 / 3;
    const Point dot = MiddleOf(draw(), 0, stripTop, width, height, IsWhite);
    ASSERT_GT(dot.x, 0);
    window.DoTapOrMouseDown(dot.x, dot.y);
    window.DoTapOrMouseUp(dot.x, dot.y, 0);
    EXPECT_NEAR(MiddleOf(draw(), 0, 0, width / 2, stripTop, IsWhite).x, width / 4, 5)
        << width << " x " << height;

    window.SetSelected(true);
    EXPECT_NEAR(MiddleOf(draw(), 0, stripTop, width, height, IsRed).x, dot.x, 5)
        << width << " x " << height;
  }
}

// Makes each view follow a white dot. Afterwards the dot must be near the middle of the view.
TEST(SteeringTest, AViewTurnsToThePointThatItFollows) {
  constexpr int kWidth = 480, kHeight = 360;
  // How far above or below the middle of the view the dot may appear, in pixels. kLargeOffset is
  // for views that rotate around the lens axis, because their direction can miss the dot by up to
  // 12 degrees.
  constexpr int kSmallOffset = 8;
  constexpr int kLargeOffset = 80;
  const test_support::GlContext context(kWidth, kHeight);
  ViewSurfaces surfaces(float(kWidth) / kHeight);
  struct Case {
    const char* camera;
    int layout, dualMode;
    bool onWall;
    Point dot;
    int maxOffset;
    ParametricManagerV2 window;
  } cases[] = {{"ceiling", kHemisphere, 0, false, {300, 100}, kLargeOffset},
               {"ceiling", kHemisphere, 0, false, {400, 330}, kLargeOffset},
               {"ceiling", kHemisphere, 0, false, {170, 220}, kLargeOffset},
               {"small view", kTwoViews, 0, true, {300, 360}, kLargeOffset},
               {"wall", kHemisphere, 0, true, {330, 170}, kSmallOffset},
               {"wall", kHemisphere, 0, true, {180, 300}, kSmallOffset},
               {"front lens", kHemisphere, 1, false, {90, 160}, kSmallOffset},
               {"front lens", kHemisphere, 1, true, {200, 90}, kSmallOffset},
               {"back lens", kHemisphere, 1, false, {330, 110}, kSmallOffset},
               {"back lens", kHemisphere, 1, false, {430, 150}, kSmallOffset}};
  DistortionTable linear{{}, 97.5f};
  for (float angle = 0; angle <= 97.5f; angle += 2.5f) linear.samples.push_back({angle, angle});
  const auto distortion = std::make_shared<DistortionTable>(linear);
  for (auto& [camera, layout, dualMode, onWall, dot, maxOffset, window] : cases) {
    Picture picture(512, dualMode ? 256 : 512);
    picture.Fill(0, 0, 512, 512, {60, 60, 60});
    picture.Fill(dot.x - 4, dot.y - 4, 9, 9, {255, 255, 255});
    window.LoadTexture(picture.width, picture.height, picture.rgba.data());
    window.SetWindowWidthHeight(kWidth, kHeight);
    window.SetDualMode(dualMode);
    window.SetDistortion(distortion);
    if (dualMode) {
      for (const int lens : {0, 1}) {
        window.SetFishEyeParameter(lens ? 1 : -1, 0, 0.9f, 0, 0, -90, lens);
      }
    } else {
      window.SetFishEyeParameter(260, 250, 240, 0, 0, 0, 0);
    }
    window.SwitchMode(layout, false);
    window.SetTransformVector(VectorKind::kPosition, {0, 0, 3}, false, 0);
    // Rotate the view first. Such a rotation can remain after a cruise (an automatic movement), or
    // after the user has changed how the camera is mounted.
    window.SetTransformVector(VectorKind::kRotation, {10, 50, 50}, false, 0);
    window.DoUpdateFrame({(dot.x + 0.5f) / picture.width, (dot.y + 0.5f) / picture.height}, 0,
                         onWall);
  }
  for (auto& [camera, layout, dualMode, onWall, dot, maxOffset, window] : cases) {
    while (window.NeedsContinuousRedraw())
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    glClear(GL_COLOR_BUFFER_BIT);
    window.Draw(surfaces.ForWindows(), {0, 0, kWidth, kHeight});
    const int width = layout == kTwoViews ? kWidth / 2 : kWidth;
    const Point dotInView = MiddleOf(context.ReadPixels(), 0, 0, width, kHeight, IsWhite);
    EXPECT_NEAR(dotInView.x, width / 2, 8) << camera << " " << dot.x;
    EXPECT_NEAR(dotInView.y, kHeight / 2, maxOffset) << camera << " " << dot.x;
  }
}
