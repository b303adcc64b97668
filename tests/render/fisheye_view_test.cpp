/*
 * Draws a fisheye picture in several projections and compares the pixels read back with expected
 * letters, colour runs or whole pictures. The fixture's surface refers to window_, so a test can
 * change the view angle or picture size there after SetWindow. ApplyView chooses the projection
 * and its placement, then Draw clears, draws and reads the pixels. Settings stay on the surface
 * between draws, which matters in tests that loop over several views.
 */
#include "render/fisheye_view.h"

#include <cmath>

#include "surface_test.h"

namespace {

const Transform kSolidTransform = {{0, 0, -6}, {1, 1, 1}, {30, 180, 0}};

struct View {
  const char* name;
  VertexType type;
  Transform transform;
  // The expected colours where x and y are 24, 72, 108, 168 or 216, row by row from the top.
  const char* expected;
};

const View kHemisphere{"hemisphere", VERTEX_TYPE_HEMISPHERE, {}, "krrgk rr.gg b.B.y bb.yy kbbyk"};
const View kTilted{"tilted hemisphere",
                   VERTEX_TYPE_HEMISPHERE,
                   {{}, {0.85f, 0.85f, 0.85f}, {60, 0, 0}},
                   "kkkkk kkkkk .rrg. b.R.y kb.yk"};
const View kSmallView{"small view",
                      VERTEX_TYPE_HEMISPHERE,
                      {{0, 0, 3}, {1, 1, 1}, {60, 0, 0}},
                      "rrrgg rrrgg rrrgg rrrgg .RRG."};
// The only difference from kSmallView is the turn of -90 degrees about z. It moves each colour one
// step along the panorama's order r, g, y, b, so r becomes g and g becomes y.
const View kRotatedSmallView{"small view, rotated",
                             VERTEX_TYPE_HEMISPHERE,
                             {{0, 0, 3}, {1, 1, 1}, {60, 0, -90}},
                             "gggyy gggyy gggyy gggyy .GGY."};
const View kPanorama{"panorama", VERTEX_TYPE_PANORAMA, {}, "rggyb rggyb rggyb .ggy. RGGYB"};
const View kCylinder{"cylinder", VERTEX_TYPE_CYLINDER, kSolidTransform,
                     "kbbrk .bbr. .yyg. .yyg. kYYGk"};
const View kExpanded{"expanded", VERTEX_TYPE_EXPAND, {}, "rrrgg r.R.g bBBYy b.B.y bbbyy"};
const View kPlain{"plain", VERTEX_TYPE_NORMAL, {}, "m.r.m .rRg. bBBYy .bBy. m.b.m"};
const View kSphere{"sphere", VERTEX_TYPE_SPHERE, {}, "rrrgg r.R.g bBBYy b.B.y bbbyy"};
const View kCone{"cone", VERTEX_TYPE_CONE, kSolidTransform, "kbbrk ..B.. .yyg. .YYG. kYYGk"};

// Sets all four values each time, so none of them is left over from the view before. Picture
// rotation, cylinder diameter and lens circle aren't touched and keep their last values.
void ApplyView(VertexObject& surface, const View& view) {
  surface.SwitchMode(view.type);
  surface.SetPosition(view.transform.position);
  surface.SetScale(view.transform.scale);
  surface.setRotate(view.transform.rotation);
}

class FisheyeViewTest : public SurfaceTest {
 protected:
  FisheyeViewTest() {
    surface_.SetWindow(&window_);
    surface_.SetTexture(compass_);
    // The lens circle lies in the middle of the 256 x 256 picture. Its radius of 120 pixels leaves
    // a margin of 8 on each side.
    surface_.SetFishEyeParameter(128, 128, 120);
  }
  ~FisheyeViewTest() override { glDeleteTextures(1, &compass_); }

  Picture Draw() {
    Clear();
    DrawBothSides(surface_);
    return context_.ReadPixels();
  }

  // Textures need the GL context. The base class creates it before this member is initialised and
  // keeps it until the destructor above has deleted the texture.
  const unsigned compass_ = CreateTexture(test_support::CompassPicture(256, 256));
  VertexObject surface_{1.7f, 1};
};

class WideFisheyeViewTest : public SurfaceTest {
 protected:
  // The view is twice as wide as it is high, so the test's columns are twice those of the square
  // view: 24 becomes 48 and 216 becomes 432.
  WideFisheyeViewTest() : SurfaceTest(480, 240) {}
};

}  // namespace

TEST_F(FisheyeViewTest, EachProjectionShowsThePictureInTheRightPlace) {
  for (const View& view : {kHemisphere, kTilted, kSmallView, kRotatedSmallView, kPanorama,
                           kCylinder, kExpanded, kPlain, kSphere, kCone}) {
    ApplyView(surface_, view);
    EXPECT_EQ(
        ColourLetters(Draw(), {24, 72, 108, 168, 216}, {216, 168, 108, 72, 24}, view.expected),
        view.expected)
        << view.name;
  }
}

TEST_F(WideFisheyeViewTest, WidePicturesAreNotDistortedInWideViews) {
  const View kWideViews[] = {
      {"hemisphere", VERTEX_TYPE_HEMISPHERE, {}, "kkrkk kr.gk kbByk kb.yk kkbkk"},
      {"expanded", VERTEX_TYPE_EXPAND, {}, "r.R.g rRRGg bBBYy bBBYy b.B.y"},
      {"sphere", VERTEX_TYPE_SPHERE, {}, "krrgk krRgk kbByk kbByk kbbyk"},
  };
  const unsigned compass = CreateTexture(test_support::CompassPicture(512, 256));
  window_.pictureWidth = 512;
  // The second argument equals the view's ratio of width to height, 480 / 240 = 2. The square view
  // uses 1.
  VertexObject surface(1.7f, 2);
  surface.SetWindow(&window_);
  surface.SetTexture(compass);
  surface.SetFishEyeParameter(256, 128, 120);
  for (const View& view : kWideViews) {
    ApplyView(surface, view);
    Clear();
    DrawBothSides(surface);
    EXPECT_EQ(ColourLetters(context_.ReadPixels(), {48, 144, 216, 336, 432},
                            {216, 168, 108, 72, 24}, view.expected),
              view.expected)
        << view.name;
  }
  glDeleteTextures(1, &compass);
}

TEST_F(FisheyeViewTest, ViewsFollowPictureRotationDiameterAndLensCircle) {
  // Each row gives all settings that the loop changes, so the rows don't depend on their order.
  const struct {
    const char* name;
    VertexType type;
    Transform transform;
    float pictureRotation, diameter, viewAngle;
    Vector3<float> lens;  // centre (x, y) and radius of the lens circle
    std::string expected;
  } kTurned[] = {
      {"hemisphere, turned",
       VERTEX_TYPE_HEMISPHERE,
       {{0, 0, 0.5f}},
       1,
       1,
       90,
       {128, 128, 120},
       "gggg. rg.yy r...y rr.by rbbb."},
      {"wide cylinder",
       VERTEX_TYPE_CYLINDER,
       kSolidTransform,
       1,
       2.5f,
       60,
       {128, 128, 120},
       "kkkkk kkkkk byyy. byyy. BYYY."},
      {"wide cone",
       VERTEX_TYPE_CONE,
       kSolidTransform,
       1,
       2.5f,
       60,
       {128, 128, 120},
       "kkkkk kkkkk byyy. BYYY. BYYY."},
      {"lens off centre",
       VERTEX_TYPE_HEMISPHERE,
       {},
       0,
       1,
       60,
       {100, 150, 70},
       "krR.k r.RGG bbBYY bbbY. kbb.k"},
  };
  for (const auto& view : kTurned) {
    window_.viewAngle = view.viewAngle;
    surface_.SetFishEyeParameter(view.lens.x, view.lens.y, view.lens.z);
    ApplyView(surface_, {view.name, view.type, view.transform, ""});
    surface_.SetPictureRotation(view.pictureRotation);
    surface_.SetCylinderDiameter(view.diameter);
    EXPECT_EQ(
        ColourLetters(Draw(), {24, 72, 108, 168, 216}, {216, 168, 108, 72, 24}, view.expected),
        view.expected)
        << view.name;
  }
}

TEST_F(FisheyeViewTest, CylinderConeAndPanoramaHaveTheRightHeights) {
  // Each run is a colour letter and the pixel row where it starts, counted from the bottom. For
  // the cylinder, Y3 y47 means bright yellow in rows 3 to 46, and k237 means that the shape ends
  // at row 236.
  const View kProfiles[] = {
      {"cylinder", VERTEX_TYPE_CYLINDER, kSolidTransform, "k0 Y3 y47 b143 k237"},
      {"cone", VERTEX_TYPE_CONE, kSolidTransform, "k0 Y3 y83 B143 b177 k237"},
      {"panorama", VERTEX_TYPE_PANORAMA, {{}, {0.7f, 0.7f, 0.7f}, {}}, "k0 G22 g83 k218"}};
  for (const View& view : kProfiles) {
    ApplyView(surface_, view);
    EXPECT_EQ(ColourRunsInColumn(Draw(), 100), view.expected) << view.name;
  }
}

// The lower edge of the panorama shows what the lens sees 20 degrees from its axis.
TEST_F(FisheyeViewTest, PanoramaReachesDownTo20DegreesFromTheLensAxis) {
  Picture rings(256, 256);
  for (int y = 0; y < 256; y++) {
    for (int x = 0; x < 256; x++) {
      const double fromCentre = std::hypot(x - 127.5, y - 127.5) / 120;
      // The lens maps an angle a to the radius sqrt(2) * sin(a / 2), and this is the inverse:
      // radius 1 gives 90 degrees, and 22 degrees lie at 0.27, about 32 pixels from the centre. In
      // the corners, fromCentre is about 1.5 and the quotient exceeds 1, where asin would return
      // NaN, hence the limit.
      const double fromAxis = 2 * std::asin(std::min(fromCentre / M_SQRT2, 1.0)) / kDegree;
      rings.Fill(x, y, 1, 1,
                 fromAxis < 22   ? Colour{255, 0, 0}
                 : fromAxis < 28 ? Colour{0, 0, 255}
                                 : Colour{0, 255, 0});
    }
  }
  const unsigned texture = CreateTexture(rings);
  surface_.SetTexture(texture);
  ApplyView(surface_, {"", VERTEX_TYPE_PANORAMA, {{}, {0.7f, 0.7f, 0.7f}, {}}, ""});
  // Red marks angles below 22 degrees and fills rows 22 to 29 at the lower edge. If the panorama
  // ended at 22 degrees or more, no red would appear.
  EXPECT_EQ(ColourRunsInColumn(Draw(), 100), "k0 R22 B30 G45 k218");
  glDeleteTextures(1, &texture);
}

TEST_F(FisheyeViewTest, AnimatedChangeStartsAtTheOldViewAndEndsAtTheNew) {
  for (const float viewAngle : {60, 90}) {
    window_.viewAngle = viewAngle;
    for (const View& target : {kHemisphere, kPanorama, kCylinder, kExpanded, kCone}) {
      ApplyView(surface_, target);
      const Picture end = Draw();
      ApplyView(surface_, kTilted);
      const Picture start = Draw();
      surface_.SetChangePSR(target.transform, 0, 1);
      // The second and third arguments are the current step and the number of steps. Step 0 of 60
      // must equal the old view and step 60 the new one, to the byte, while step 30 must differ
      // from both.
      surface_.SetChangeAnimation(true, 0, 60, target.type);
      EXPECT_EQ(Draw().rgba, start.rgba) << target.name;
      surface_.SetChangeAnimation(true, 30, 60, target.type);
      const Picture between = Draw();
      EXPECT_NE(between.rgba, start.rgba) << target.name;
      EXPECT_NE(between.rgba, end.rgba) << target.name;
      surface_.SetChangeAnimation(true, 60, 60, target.type);
      EXPECT_EQ(Draw().rgba, end.rgba) << target.name;
      // Without this, the reference pictures of the next round would be drawn with the animation
      // still on.
      surface_.SetChangeAnimation(false, 0, 100, 0);
    }
  }
}

TEST_F(FisheyeViewTest, OnlyThePlainViewIsDrawnWithoutLensCircleOrPicture) {
  const Picture black(240, 240);
  ApplyView(surface_, kPlain);
  const Picture shown = Draw();

  surface_.SetFishEyeParameter(128, 128, 0);
  EXPECT_EQ(Draw().rgba, shown.rgba);
  ApplyView(surface_, kHemisphere);
  EXPECT_EQ(Draw().rgba, black.rgba);
  surface_.DrawSelf(kDrawSelectionMark);
  EXPECT_EQ(context_.ReadPixels().rgba, black.rgba);

  // The lens circle is valid again, so only the missing picture size can keep the hemisphere
  // black.
  surface_.SetFishEyeParameter(128, 128, 120);
  window_.pictureWidth = window_.pictureHeight = 0;
  EXPECT_EQ(Draw().rgba, black.rgba);
  ApplyView(surface_, kPlain);
  EXPECT_EQ(Draw().rgba, shown.rgba);
}

TEST_F(FisheyeViewTest, GridAndSelectionMarkAreDrawnOverThePicture) {
  ApplyView(surface_, kPlain);
  surface_.EnableGrid(true);
  Clear();
  surface_.DrawSelf(kDrawSelectionMark);
  const Picture view = context_.ReadPixels();
  EXPECT_EQ(view.At(0, 100).red, 240);
  int lines = 0;  // number of vertical grid lines that cross pixel row 104
  // Columns 0 and 239 are left out because the selection mark covers them.
  for (int x = 1; x < 239; x++) lines += ColourLetter(view.At(x, 104)) == 'k';
  EXPECT_GE(lines, 59);
}
