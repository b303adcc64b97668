#include "render/dual_lens/stitched_view.h"
#include "surface_test.h"
#include "test_gl/two_lens_picture.h"

namespace {

constexpr float kHalfView = test_support::kTestLensView;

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
    StitchedMap map;
    surface_.RenderFBO(map, 0, 480, 240);
    Clear();
    glEnable(GL_CULL_FACE);
    glCullFace(GL_FRONT);
    surface_.DrawSelf(0);
    glCullFace(GL_BACK);
    surface_.DrawSelf(1);
    glDisable(GL_CULL_FACE);
    return context_.Read();
  }

  const unsigned texture_ = MakeTexture(test_support::TwoLensPicture());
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
