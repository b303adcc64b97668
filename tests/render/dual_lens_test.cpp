/*
 * Draws pictures of two fisheye lenses whose mounting is known exactly, and checks the pixels of
 * the stitched result. DualLensTest gives the same lens values to the painter of the test picture
 * and to surface_, so a correct result looks the same for different mountings. Its Draw method
 * first renders the stitched map off-screen and then draws the passes that show it, so settings
 * have to be made before Draw. StitchPassTest leaves out the view and shows the map itself.
 */
#include <cmath>

#include "render/dual_lens/stitched_view.h"
#include "surface_test.h"
#include "test_gl/two_lens_picture.h"

namespace {

using test_support::kLevelLenses;
using test_support::TestLens;

// Describes a lens whose picture grows in proportion to the angle: both values of a sample are
// equal. A float holds 2.5 and these multiples of it exactly, so adding up the steps causes no
// rounding error.
SharedDistortion LinearLens() {
  DistortionTable table{{}, kLensHalfAngle};
  for (float angle = 0; angle <= kLensHalfAngle; angle += 2.5f)
    table.samples.push_back({angle, angle});
  return std::make_shared<DistortionTable>(table);
}

MountedLens ToMountedLens(const TestLens& lens) {
  return {{lens.x, lens.y}, lens.radius, {lens.tilt, lens.pan, lens.roll}};
}

class DualLensTest : public SurfaceTest {
 protected:
  DualLensTest() : SurfaceTest(480, 240) {
    window_.pictureWidth = 512;
    surface_.SetWindow(&window_);
    surface_.SetDistortion(LinearLens());
    Show(kLevelLenses);
  }
  ~DualLensTest() override { glDeleteTextures(1, &texture_); }

  // glDeleteTextures ignores the 0 that texture_ holds at first. Later calls delete the texture
  // that is in use, so another object that was given it, such as pass_, needs the new one
  // afterwards.
  void Show(const TestLens (&lenses)[2]) {
    glDeleteTextures(1, &texture_);
    texture_ = CreateTexture(TwoLensPicture(lenses));
    surface_.SetTexture(texture_);
    for (const int lens : {0, 1}) surface_.SetLens(lens, ToMountedLens(lenses[lens]));
  }

  Picture Draw(std::initializer_list<int> passes = {0, 1}) {
    StitchedMap map;
    surface_.RenderFBO(map, 0, 480, 240);
    Clear();
    glEnable(GL_CULL_FACE);
    for (const int pass : passes) {
      // Pass 0 keeps only back faces and pass 1 only front faces, so the two passes complement
      // each other.
      glCullFace(pass == 0 ? GL_FRONT : GL_BACK);
      surface_.DrawSelf(pass);
    }
    glDisable(GL_CULL_FACE);
    return context_.ReadPixels();
  }

  unsigned texture_ = 0;
  SphereStitchImp surface_{2};
};

// Tests the stitching pass alone. DrawMap shows the complete stitched map.
class StitchPassTest : public DualLensTest {
 protected:
  StitchPassTest() {
    pass_.SetWindow(&window_);
    pass_.SetTexture(texture_);
    for (const int lens : {0, 1}) pass_.SetLens(lens, ToMountedLens(kLevelLenses[lens]));
  }

  Picture DrawMap() {
    StitchedMap map;
    // The map has the size of the view, 480 by 240, and the flat sphere spreads it over the whole
    // view. One pixel is therefore 0.75 degrees, which the tests use to turn angles into columns.
    const unsigned texture = pass_.UpdateStitchedTexture(map, 0, 480, 240);
    sphere flat(1.5f, 2);
    flat.SetWindow(&window_);
    flat.SetTexture(texture);
    flat.SwitchMode(VERTEX_TYPE_EXPAND);
    Clear();
    flat.DrawSelf(0);
    return context_.ReadPixels();
  }

  SphereStitch pass_;
};

// Two columns for each quarter of the map, 10 pixels from its edges at 0, 120, 240, 360 and 480. A
// horizontal error of more than 10 pixels, or 7.5 degrees, changes a letter.
const std::vector<int> kColumns = {10, 110, 130, 230, 250, 350, 370, 470};

}  // namespace

TEST_F(DualLensTest, StitchedMapHasALevelHorizonForEachLensMounting) {
  const TestLens kMountings[][2] = {
      {{-1, 0.04f, 0.9f, 8, 0, -90}, {1, -0.05f, 0.92f, 8, 0, -90}},
      {{-1, 0.04f, 0.9f, 0, 10, -90}, {1, -0.05f, 0.92f, 0, 10, -90}},
      {{-1, 0.04f, 0.9f, 0, 0, -80}, {1, -0.05f, 0.92f, 0, 0, -100}},
  };
  const std::string expected = "RRGGBBYY rrggbbyy";
  for (const int vertexType : {VERTEX_TYPE_PANORAMA, VERTEX_TYPE_EXPAND}) {
    surface_.SetMode(vertexType == VERTEX_TYPE_EXPAND ? 1 : 2, vertexType);
    EXPECT_EQ(ColourLetters(Draw(), kColumns, {160, 80}, expected), expected);
  }
  surface_.SetMode(2, VERTEX_TYPE_PANORAMA);
  for (const auto& lenses : kMountings) {
    Show(lenses);
    // The rows are about 7 pixels, or 5 degrees, from the horizon, and the mountings are off by 8
    // or 10 degrees. If one of them weren't corrected, a letter would change.
    EXPECT_EQ(ColourLetters(Draw(), kColumns, {127, 113}, expected), expected)
        << "tilt " << lenses[0].tilt << ", pan " << lenses[0].pan << ", roll " << lenses[0].roll;
  }
}

TEST_F(DualLensTest, SmallViewsShowTheRightPartsOfTheScene) {
  surface_.SetMode(0, VERTEX_TYPE_HEMISPHERE);
  surface_.SetPosition({0, 0, 2});
  const struct {
    float angle;
    std::string expected;
  } kAngles[] = {{0, "YR yr"}, {-90, "RG rg"}, {-180, "GB gb"}, {-270, "BY by"}};
  // Each colour covers 90 degrees, so each turn by -90 moves the view on by one colour.
  for (const auto& [angle, expected] : kAngles) {
    surface_.setRotate({0, angle, 0});
    EXPECT_EQ(ColourLetters(Draw(), {120, 360}, {180, 60}, expected), expected) << angle;
  }
}

TEST_F(DualLensTest, EachPassShowsOneLens) {
  const TestLens kLenses[] = {{-1, 0.2f, 0.75f, 0, 0, -90}, {1, 0.2f, 0.75f, 0, 0, -90}};
  Show(kLenses);
  surface_.SetMode(0, VERTEX_TYPE_HEMISPHERE);
  surface_.SetPosition({0, 0, 2});
  const auto draw = [&](int factoryMode, std::initializer_list<int> passes) {
    surface_.SetFactoryMode(factoryMode);
    return Draw(passes);
  };
  const std::string expected = "YR yr";
  EXPECT_EQ(ColourLetters(draw(0, {0, 1}), {110, 370}, {127, 113}, expected), expected);
  for (const float turn : {0, 90}) {
    surface_.setRotate({0, turn, 0});
    // Mode 1 must show with both passes what mode 3 shows with pass 0, and mode 2 what mode 3
    // shows with pass 1. The third check makes sure that the two pictures differ, as two empty
    // views would pass the others.
    EXPECT_EQ(draw(1, {0, 1}).rgba, draw(3, {0}).rgba);
    EXPECT_EQ(draw(2, {0, 1}).rgba, draw(3, {1}).rgba);
    EXPECT_NE(draw(1, {0, 1}).rgba, draw(2, {0, 1}).rgba);
  }
  // If the lenses are mounted at an angle, the horizon moves.
  surface_.setRotate({});
  for (const int lens : {0, 1}) {
    surface_.SetLens(lens, {{kLenses[lens].x, 0.2f}, 0.75f, {8, 10, -90}});
  }
  // With the level lenses above, the border between y and Y lay between the rows 113 and 127. Now
  // Y begins at row 107, so the horizon has moved.
  EXPECT_EQ(ColourRunsInColumn(draw(0, {0, 1}), 110), "y0 Y107");
}

// The camera's picture is black around the lens circles. None of this black may be visible where
// the two halves of the sphere meet, even if the lenses don't point in exactly opposite directions.
TEST_F(DualLensTest, HalvesOfTheSphereMeetWithoutAVisibleEdge) {
  const TestLens kAskew[] = {{-1, 0, 0.9375f, 0, 2, -90}, {1, 0, 0.9375f, 0, 2, -90}};
  for (const auto& lenses : {kLevelLenses, kAskew}) {
    Picture picture(512, 256);
    for (int y = 0; y < 256; y++) {
      for (int x = 0; x < 512; x++) {
        // The lens radius of 0.9375 is measured in halves of the picture's height: 0.9375 * 128 =
        // 120 pixels. The two circles differ in brightness, 100 and 200, so that blending can be
        // told from either lens.
        if (std::hypot(x % 256 - 127.5f, y - 127.5f) > 120) continue;
        picture.Fill(x, y, 1, 1, x < 256 ? Colour{100, 0, 0} : Colour{200, 0, 0});
      }
    }
    const unsigned texture = CreateTexture(picture);
    surface_.SetTexture(texture);
    for (const int lens : {0, 1}) surface_.SetLens(lens, ToMountedLens(lenses[lens]));
    surface_.SetMode(0, VERTEX_TYPE_HEMISPHERE);
    surface_.SetPosition({0, 0, 2});
    int mixedPixels = 0;
    for (const float turn : {0, 90, 180, 270}) {
      surface_.setRotate({0, turn, 0});
      const Picture view = Draw();
      int darkest = 255, transparentPixels = 0, largestStep = 0;
      for (size_t i = 0; i < view.rgba.size(); i += 4) {
        // The first pixel of a row has no left neighbour; the one before it in memory ends the
        // previous row.
        if (i / 4 % view.width > 0) {
          largestStep = std::max(largestStep, std::abs(view.rgba[i] - view.rgba[i - 4]));
        }
        darkest = std::min<int>(darkest, view.rgba[i]);
        // Values between 110 and 190 come from blending 100 with 200. Their number over the four
        // turns shows that the seam was in view, as otherwise the other checks would say little.
        mixedPixels += view.rgba[i] > 110 && view.rgba[i] < 190;
        transparentPixels += view.rgba[i + 3] != 255;
      }
      EXPECT_GE(darkest, 98) << turn;
      EXPECT_EQ(transparentPixels, 0) << turn;
      EXPECT_LT(largestStep, 15) << turn;  // no visible edge between neighbouring pixels
    }
    EXPECT_GT(mixedPixels, 4000);
    glDeleteTextures(1, &texture);
  }
}

// All windows share the surface. Each window sets the values of its own camera before it draws.
TEST_F(DualLensTest, SettingsOfOneCameraDontAffectTheNext) {
  for (const int mode : {0, 2}) {
    surface_.SetMode(mode, VERTEX_TYPE_PANORAMA);
    const Picture first = Draw();
    surface_.SetLens(0, {{-0.9f, 0.1f}, 0.8f, {20, 30, -80}});
    surface_.SetDistortion(nullptr);
    window_.pictureWidth = 256;
    // This difference shows that the changed values have an effect. Only then does the equality
    // below prove that nothing of them is left.
    EXPECT_NE(Draw().rgba, first.rgba);
    window_.pictureWidth = 512;
    surface_.SetDistortion(LinearLens());
    surface_.SetLens(0, ToMountedLens(kLevelLenses[0]));
    EXPECT_EQ(Draw().rgba, first.rgba);
  }
}

// The picture contains only the circle of lens 0. In single mode, both passes show this circle.
TEST_F(DualLensTest, SingleModeShowsAPictureWithOneLensCircle) {
  Picture leftCircle(256, 256);
  const Picture bothCircles = test_support::TwoLensPicture();
  for (int y = 0; y < 256; y++) {
    std::copy_n(&bothCircles.rgba[4 * 512 * y], 4 * 256, &leftCircle.rgba[4 * 256 * y]);
  }
  const unsigned texture = CreateTexture(leftCircle);
  window_.pictureWidth = 256;
  surface_.SetTexture(texture);
  // The circle is now in the middle of the picture, so its centre is 0 instead of -1.
  surface_.SetLens(0, {{0, 0}, 0.9375f, {0, 0, 90}});
  surface_.SetMode(0, VERTEX_TYPE_HEMISPHERE);
  surface_.SetPosition({0, 0, 2});
  surface_.SetSingleMode(true);
  const std::string expected = "GB gb";
  EXPECT_EQ(ColourLetters(Draw({0}), {120, 360}, {180, 60}, expected), expected);
  EXPECT_EQ(Draw({0}).rgba, Draw({0, 0}).rgba);
  surface_.SetSingleMode(false);
  EXPECT_NE(ColourLetters(Draw({0}), {120, 360}, {180, 60}, expected), expected);
  glDeleteTextures(1, &texture);
}

// Compares FindFishPixel, which calculates on the CPU, with the map that the shader draws.
TEST_F(StitchPassTest, FindFishPixelAgreesWithTheStitchedMap) {
  const TestLens kLenses[] = {{-1, 0.04f, 0.9f, 8, 10, -80}, {1, -0.05f, 0.92f, 5, 0, -95}};
  Show(kLenses);
  pass_.SetTexture(texture_);
  SphereStitch2 lensCircles(1.5f, 2);
  lensCircles.SetWindow(&window_);
  for (const int lens : {0, 1}) {
    pass_.SetLens(lens, ToMountedLens(kLenses[lens]));
    lensCircles.SetLens(lens, ToMountedLens(kLenses[lens]));
  }
  const Picture picture = TwoLensPicture(kLenses);
  const Picture map = DrawMap();
  for (const int longitude : {-150, -100, -60, -20, 30, 70, 120, 170}) {
    for (const int latitude : {-50, -20, 20, 50}) {
      // Lens 0 sees the longitudes up to 90 degrees on both sides, and lens 1 the rest.
      const int lens = std::abs(longitude) > 90;
      const Vector2<float> position =
          lensCircles.FindFishPixel(lens, latitude * kDegree, longitude * kDegree, 1);
      const Colour cameraColour =
          picture.At(position.x * picture.width, position.y * picture.height);
      // For example, longitude -150 is column 240 - 200 = 40, and latitude 50 is row 120 - 66 =
      // 54. The tested points are at least 10 degrees from the seams and the colour borders, so
      // rounding doesn't matter.
      const Colour mapColour = map.At(240 + longitude * 480 / 360, 120 - latitude * 240 / 180);
      EXPECT_EQ(ColourLetter(cameraColour), ColourLetter(mapColour))
          << longitude << ", " << latitude;
      EXPECT_NE(ColourLetter(cameraColour), 'k') << longitude << ", " << latitude;
    }
  }
  EXPECT_EQ(lensCircles.FindFishPixel(2, 0, 0, 1), Vector2<float>{});
}

TEST_F(StitchPassTest, LensesFadeIntoEachOtherOverTheBlendingAngle) {
  Picture picture(512, 256);
  picture.Fill(0, 0, 256, 256, {255, 255, 255});
  const unsigned texture = CreateTexture(picture);
  pass_.SetTexture(texture);
  float middle = 0;
  const auto countGreyColumns = [&] {
    const Picture view = DrawMap();
    int count = 0, sum = 0;
    for (int x = 0; x < 480; x++) {
      if (view.At(x, 120).red <= 5 || view.At(x, 120).red >= 250) continue;
      count++;
      // Mirrors the right half onto the left, so that both seams count towards one average near
      // column 120.
      sum += std::min(x, 479 - x);
    }
    middle = float(sum) / count;
    return count;
  };
  // Two seams of 8 degrees each, at 480 / 360 pixels per degree, make 21 columns. With 15 degrees,
  // it is 40.
  EXPECT_NEAR(countGreyColumns(), 2 * 8 * 480 / 360, 3);
  EXPECT_NEAR(middle, 480 / 4 - 0.5f, 1);  // the fading is centred 90 degrees from the lens axis
  pass_.SetBlending(15);
  EXPECT_NEAR(countGreyColumns(), 2 * 15 * 480 / 360, 3);
  pass_.SetBlending(0);
  // Without blending, only pixels directly at the two seams may be grey, because the map is scaled
  // when it is drawn.
  EXPECT_LE(countGreyColumns(), 4);
  glDeleteTextures(1, &texture);
}

TEST_F(StitchPassTest, StitchingModesShowTheLensesDifferenceAtTheSeams) {
  // The front lens sees yellow and the back lens green, so the difference is red.
  Picture picture(512, 256);
  picture.Fill(0, 0, 256, 256, {255, 255, 0});
  picture.Fill(256, 0, 256, 256, {0, 255, 0});
  const unsigned texture = CreateTexture(picture);
  pass_.SetTexture(texture);
  const auto letters = [&](int mode) {
    pass_.SetStitching(mode);
    return ColourLetters(DrawMap(), {50, 108, 113, 127, 132, 240, 347, 353, 367, 372, 430}, {120},
                         "");
  };
  pass_.SetBlending(0);
  // The seams are at the columns 120 and 360. In modes 1 and 2, points 7 pixels away must show the
  // difference, and points at least 12 pixels away must not. There, mode 1 keeps the picture and
  // mode 2 leaves black.
  EXPECT_EQ(letters(0), "GGGYYYYYGGG");
  EXPECT_EQ(letters(1), "GGRRYYYRRGG");
  EXPECT_EQ(letters(2), "kkRRkkkRRkk");
  glDeleteTextures(1, &texture);
}
