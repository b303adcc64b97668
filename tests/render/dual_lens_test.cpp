#include <cmath>

#include "render/dual_lens/stitched_view.h"
#include "surface_test.h"

namespace {

constexpr float kHalfView = 97.5f;  // degrees that each lens sees from its axis

// Two lenses, back to back, in a scene that has a colour for each quarter of the horizon: red,
// green, blue and yellow from the back around; bright above the horizon, dark below.
Picture TwoLensPicture() {
  constexpr Colour kQuarters[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 0}};
  Picture picture(512, 256);
  for (int y = 0; y < picture.height; y++) {
    for (int x = 0; x < picture.width; x++) {
      const int lens = x / 256;
      const float right = x + 0.5f - (lens == 0 ? 128 : 384);
      const float down = y + 0.5f - 128;
      const float distance = std::hypot(right, down);
      if (distance > 120) continue;
      const float fromAxis = distance / 120 * kHalfView * kDegree;
      const float aside = std::sin(fromAxis) / distance;
      const float ahead = lens == 0 ? 1 : -1;
      const Vector3<float> direction = {down * aside, ahead * std::cos(fromAxis),
                                        ahead * right * aside};
      const float longitude = std::atan2(direction.x, direction.y) / kDegree;
      const Colour& colour = kQuarters[std::min(int((longitude + 180) / 90), 3)];
      const int level = direction.z > 0 ? 255 : 127;
      picture.Fill(x, y, 1, 1,
                   {uint8_t(colour.red * level), uint8_t(colour.green * level),
                    uint8_t(colour.blue * level)});
    }
  }
  return picture;
}

SharedDistortion LinearLens() {
  DistortionTable table{{}, kHalfView};
  for (float angle = 0; angle <= kHalfView; angle += 2.5f) table.samples.push_back({angle, angle});
  return std::make_shared<DistortionTable>(table);
}

class DualLensTest : public SurfaceTest {
 protected:
  DualLensTest() : SurfaceTest(480, 240) {
    window_.pictureWidth = 512;
    surface_.SetTexture(texture_, 0);
    surface_.SetDistortion(LinearLens());
    surface_.SetFishEyeParameter(-1, 0, 0.9375f, 0, 0, -90, 0);
    surface_.SetFishEyeParameter(1, 0, 0.9375f, 0, 0, -90, 1);
  }
  ~DualLensTest() override { glDeleteTextures(1, &texture_); }

  Picture Draw() {
    surface_.RenderFBO();
    glEnable(GL_CULL_FACE);
    glCullFace(GL_FRONT);
    surface_.DrawSelf(0);
    glCullFace(GL_BACK);
    surface_.DrawSelf(1);
    glDisable(GL_CULL_FACE);
    return context_.Read();
  }

  const unsigned texture_ = MakeTexture(TwoLensPicture());
  SphereStitchImp surface_{2, &window_};
};

}  // namespace

TEST_F(DualLensTest, TheStitchedMapShowsTheWholeHorizonWithoutAJump) {
  for (const int vertexType : {VERTEX_TYPE_PANORAMA, VERTEX_TYPE_EXPAND}) {
    surface_.SetMode(vertexType == VERTEX_TYPE_EXPAND ? 1 : 2, vertexType);
    const std::string expected = "RRGGBBYY rrggbbyy";
    EXPECT_EQ(Letters(Draw(), {10, 110, 130, 230, 250, 350, 370, 470}, {160, 80}, expected),
              expected);
  }
}

TEST_F(DualLensTest, SmallViewsLookAroundTheSameScene) {
  surface_.SetMode(0, VERTEX_TYPE_HEMISPHERE);
  surface_.SetPosition({0, 0, 2}, false, 0);
  const struct {
    float angle;
    std::string expected;
  } kAround[] = {{0, "YR yr"}, {-90, "RG rg"}, {-180, "GB gb"}, {-270, "BY by"}};
  for (const auto& [angle, expected] : kAround) {
    surface_.setRotate({0, angle, 0}, false, 0);
    EXPECT_EQ(Letters(Draw(), {120, 360}, {180, 60}, expected), expected) << angle;
  }
}

// Windows share the surface: each gives it its own camera before it draws.
TEST_F(DualLensTest, ACameraLeavesNothingOfItselfToTheNext) {
  for (const int mode : {0, 2}) {
    surface_.SetMode(mode, VERTEX_TYPE_PANORAMA);
    const Picture first = Draw();
    surface_.SetFishEyeParameter(-0.9f, 0.1f, 0.8f, 20, 30, -80, 0);
    surface_.SetDistortion(nullptr);
    window_.pictureWidth = 256;
    EXPECT_NE(Draw().rgba, first.rgba);
    window_.pictureWidth = 512;
    surface_.SetDistortion(LinearLens());
    surface_.SetFishEyeParameter(-1, 0, 0.9375f, 0, 0, -90, 0);
    EXPECT_EQ(Draw().rgba, first.rgba);
  }
}
