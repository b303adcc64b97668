// Tests windows that show a camera with two lenses.
#include <GLES2/gl2.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "test_gl/gl_context.h"
#include "test_gl/two_lens_picture.h"
#include "view_surfaces.h"

namespace {

using test_support::ColourLetter;
using test_support::Picture;

constexpr int kWidth = 800;
constexpr int kHeight = 400;

class TwoLensWindowTest : public testing::Test {
 protected:
  static void Show(ParametricManagerV2& window, const Picture& picture, int layout) {
    window.SetWindowWidthHeight(kWidth, kHeight);
    window.SetDualMode(1);
    window.LoadTexture(picture.width, picture.height, picture.rgba.data());
    for (const int lens : {0, 1}) {
      const auto& [x, y, radius, tilt, pan, roll] = test_support::kLevelLenses[lens];
      window.SetFishEyeParameter(x, y, radius, tilt, pan, roll, lens);
    }
    window.SwitchMode(layout, false);
  }

  Picture Draw(ParametricManagerV2& window, ViewSurfaces& surfaces) const {
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    window.Draw(surfaces.ForWindows(), {0, 0, kWidth, kHeight});
    return context_.ReadPixels();
  }

  const test_support::GlContext context_{kWidth, kHeight};
  ViewSurfaces surfaces_{2};
  ParametricManagerV2 window_;
};

// Returns a chessboard. Each square is a 64th of the picture's height.
Picture Chessboard(int height) {
  Picture picture(2 * height, height);
  const int square = std::max(height / 64, 1);
  for (int y = 0; y < height; y += square) {
    for (int x = 0; x < 2 * height; x += square) {
      if ((x / square + y / square) % 2) picture.Fill(x, y, square, square, {255, 255, 255});
    }
  }
  return picture;
}

}  // namespace

TEST_F(TwoLensWindowTest, ACameraWithALowResolutionDoesNotBlurTheNextWindow) {
  ParametricManagerV2 small;
  Show(small, Chessboard(64), kExpanded);
  Show(window_, Chessboard(512), kExpanded);
  ViewSurfaces unusedSurfaces(2);
  const Picture sharp = Draw(window_, unusedSurfaces);
  Draw(small, surfaces_);
  EXPECT_EQ(Draw(window_, surfaces_).rgba, sharp.rgba);
}

// In this layout, the wheel can enlarge the panorama strip up to four times.
TEST_F(TwoLensWindowTest, AnEnlargedPanoramaStaysSharp) {
  Show(window_, Chessboard(1024), kTwoViewsStripAndOverview);
  for (int i = 0; i < 150; ++i) window_.DoTapOrMouseWheel(1, 400, 340);
  const Picture view = Draw(window_, surfaces_);
  int largestStep = 0;  // largest difference between neighbouring pixels, at the edge of a square
  for (int x = 301; x < 500; ++x) {
    largestStep = std::max(largestStep, std::abs(view.At(x, 340).red - view.At(x - 1, 340).red));
  }
  EXPECT_GT(largestStep, 110);
}

// The panorama of a camera with two lenses is drawn in two steps: the pictures of both lenses are
// stitched into a map, and the map is drawn in the window. This test shows stripes that are two
// pixels wide. If the map had too few columns, a rotation by half a pixel would mix neighbouring
// stripes, and their contrast would drop.
TEST_F(TwoLensWindowTest, APanoramaIsEquallySharpAtEveryRotation) {
  constexpr int kStripWidth = 2 * 768;  // the panorama's width in pixels, twice that of the window
  constexpr int kPictureHeight = 1200;
  // The angle in degrees that one row of the picture covers.
  constexpr double kDegreesPerRow =
      test_support::kTestLensHalfAngle / (0.9375 * kPictureHeight / 2);
  constexpr double kDegreesPerPeriod = 4 * 360.0 / kStripWidth;
  Picture stripes(2 * kPictureHeight, kPictureHeight);
  for (int y = 0; y < kPictureHeight; ++y) {
    const auto grey = static_cast<uint8_t>(
        128 + 127 * std::sin(y * kDegreesPerRow / kDegreesPerPeriod * 2 * M_PI));
    stripes.Fill(0, y, stripes.width, 1, {grey, grey, grey});
  }
  Show(window_, stripes, kTwoStrips);
  const auto measureContrast = [&](float pixels) {
    window_.SetTransformVector(VectorKind::kPosition, {pixels / kStripWidth, 0, 0}, true, 1);
    window_.Draw(surfaces_.ForWindows(), {0, 0, kStripWidth / 2, kHeight});
    const Picture view = context_.ReadPixels();
    double sum = 0;
    for (int x = 350; x < 450; ++x) {
      sum += std::pow(view.At(x, 300).red - view.At(x - 2, 300).red, 2);
    }
    return sum;
  };
  const double sharp = measureContrast(0);
  EXPECT_GT(sharp, 1e6);
  EXPECT_NEAR(measureContrast(0.5f) / sharp, 1, 0.15);
}

TEST_F(TwoLensWindowTest, ThePictureIsStitchedAgainOnlyWhenItOrTheLensesChange) {
  const Picture scene = test_support::TwoLensPicture();
  const unsigned texture = CreateTexture(scene);
  Show(window_, scene, kExpanded);
  window_.SetTexture(texture, scene.width, scene.height);
  const Picture first = Draw(window_, surfaces_);

  // Change the texture's pixels without notifying the window. Its content must stay the same, since
  // the window has no reason to stitch the picture again.
  const Picture black(scene.width, scene.height);
  glBindTexture(GL_TEXTURE_2D, texture);
  glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, scene.width, scene.height, GL_RGBA, GL_UNSIGNED_BYTE,
                  black.rgba.data());
  window_.SetSelected(true);
  window_.SetSelected(false);
  EXPECT_EQ(Draw(window_, surfaces_).rgba, first.rgba);
  window_.SetTexture(texture, scene.width, scene.height);
  EXPECT_EQ(Draw(window_, surfaces_).rgba, Picture(kWidth, kHeight).rgba);

  window_.LoadTexture(scene.width, scene.height, scene.rgba.data());
  EXPECT_EQ(Draw(window_, surfaces_).rgba, first.rgba);
  window_.SetFishEyeParameter(-1, 0, 0.5f, 0, 0, -90, 0);
  EXPECT_NE(Draw(window_, surfaces_).rgba, first.rgba);
  glDeleteTextures(1, &texture);
}

TEST_F(TwoLensWindowTest, SmallViewsShowTheSceneOnlyWithADistortionTable) {
  const Picture black(kWidth, kHeight);
  Show(window_, test_support::TwoLensPicture(), kFourViews);
  EXPECT_EQ(Draw(window_, surfaces_).rgba, black.rgba);

  constexpr float kRim = test_support::kTestLensHalfAngle;
  window_.SetDistortion(
      std::make_shared<DistortionTable>(DistortionTable{{{0, 0}, {45, 45}, {kRim, kRim}}, kRim}));
  const auto coloursInRow = [](const Picture& view, int y, std::initializer_list<int> columns) {
    std::string letters;
    for (const int x : columns) letters += ColourLetter(view.At(x, y));
    return letters;
  };
  const Picture views = Draw(window_, surfaces_);
  EXPECT_EQ(coloursInRow(views, 50, {100, 300, 500, 700}), "GBBY");
  EXPECT_EQ(coloursInRow(views, 150, {100, 300, 500, 700}), "gbby");
  EXPECT_EQ(coloursInRow(views, 250, {100, 300, 500, 700}), "YRRG");
  EXPECT_EQ(coloursInRow(views, 350, {100, 300, 500, 700}), "yrrg");

  window_.SwitchMode(kHemisphere, false);
  const Picture sphere = Draw(window_, surfaces_);
  EXPECT_EQ(coloursInRow(sphere, 150, {300, 500}), "YR");
  EXPECT_EQ(coloursInRow(sphere, 250, {300, 500}), "yr");
}

// Shows a square in the middle of each lens circle. It must still be a square in the small views.
// With one lens, only the left circle is used.
TEST_F(TwoLensWindowTest, SmallViewsOfAnyShapeDoNotDistortThePicture) {
  Picture squares(1024, 512);
  for (const int x : {256, 768}) squares.Fill(x - 20, 256 - 20, 40, 40, {255, 255, 255});
  for (const auto& [layout, lenses] :
       {std::pair{kTwoViews, 2}, {kTwoViewsAndStrip, 2}, {kTwoViews, 1}, {kTwoViewsAndStrip, 1}}) {
    Show(window_, squares, layout);
    window_.SetDistortion(
        std::make_shared<DistortionTable>(DistortionTable{{{0, 0}, {100, 100}}, 100}));
    if (lenses == 1) {
      window_.SetDualMode(0);
      window_.SetFishEyeParameter(256, 256, 240, 0, 0, 0, 0);
      window_.SetTransformVector(VectorKind::kRotation, {}, false, 0);
    }
    const Picture view = Draw(window_, surfaces_);
    int left = kWidth, right = 0, top = kHeight, bottom = 0;
    for (int y = 0; y < kHeight * 2 / 3; ++y) {
      for (int x = 0; x < kWidth / 2; ++x) {
        if (view.At(x, y).green < 128) continue;
        left = std::min(left, x);
        right = std::max(right, x);
        top = std::min(top, y);
        bottom = std::max(bottom, y);
      }
    }
    ASSERT_GT(right - left, 20) << layout << ", lenses: " << lenses;
    EXPECT_NEAR(right - left, bottom - top, 3) << layout << ", lenses: " << lenses;
  }
}

TEST_F(TwoLensWindowTest, WithoutAPictureTheLogoIsShownUndistorted) {
  Picture logo(64, 32);
  logo.Fill(0, 0, 32, 32, {255, 0, 0});
  logo.Fill(32, 0, 32, 32, {0, 0, 255});
  const unsigned texture = CreateTexture(logo);
  window_.SetWindowWidthHeight(kWidth, kHeight);
  window_.SetNoVideoTexture(texture);
  const Picture plain = Draw(window_, surfaces_);
  EXPECT_EQ(ColourLetter(plain.At(200, 200)), 'R');
  for (const int lenses : {1, 2}) {
    window_.SetDualMode(lenses - 1);
    for (const int layout : {kHemisphere, kExpanded, kFourViews, kTwoViewsAndStrip}) {
      window_.SwitchMode(layout, false);
      EXPECT_EQ(Draw(window_, surfaces_).rgba, plain.rgba) << lenses << ", layout " << layout;
    }
  }
  glDeleteTextures(1, &texture);
}
