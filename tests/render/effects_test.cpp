#include "render/effects/edge_picture.h"
#include "render/effects/filter.h"
#include "render/effects/page_turn.h"
#include "render/effects/quad.h"
#include "render/effects/ripple.h"
#include "render/overlays/outline_frames.h"
#include "surface_test.h"

namespace {

const std::vector<int> kMiddles = {60, 180};
const std::vector<int> kMiddleRows = {180, 60};
const std::string kQuarters = "RG BY";

class EffectsTest : public SurfaceTest {
 protected:
  ~EffectsTest() override { glDeleteTextures(1, &quarters_); }

  static Picture Quarters() {
    Picture picture(64, 64);
    test_support::Quadrants({255, 0, 0}, {0, 255, 0}, {0, 0, 255}, {255, 255, 0})(picture, 0, 0);
    return picture;
  }

  std::string Draw(ISurface& surface, int pass = 0) {
    Clear();
    surface.DrawSelf(pass);
    return Letters(context_.Read(), kMiddles, kMiddleRows, "");
  }

  const unsigned quarters_ = MakeTexture(Quarters());
};

}  // namespace

TEST_F(EffectsTest, QuadShowsThePictureAndZoomsIntoIt) {
  NormalPlay quad(2, 1, 0, 0, nullptr);
  quad.SetTexture(quarters_, 0);
  EXPECT_EQ(Draw(quad), kQuarters);

  quad.SetScale({2, 2, 1}, true, 0);
  quad.SetPosition({0.4f, -0.4f, 0}, true, 0);
  EXPECT_EQ(quad.GetPosition(true, 0), (Vector3<float>{0.25f, -0.25f, 0}));
  EXPECT_EQ(Draw(quad), "GG GG");

  quad.SetScale({0.5f, 1, 1}, true, 0);  // less than the whole picture
  EXPECT_EQ(quad.GetScale(true, 0).x, 2);
  quad.SetScale({1, 1, 1}, true, 0);
  EXPECT_EQ(Draw(quad), kQuarters);
}

TEST_F(EffectsTest, SurfacesKeepTheirHandsOffLentTextures) {
  Picture green(64, 64);
  green.Fill(0, 0, 64, 64, {0, 255, 0});
  {
    NormalPlay quad(2, 1, 0, 0, nullptr);
    quad.SetTexture(quarters_, 0);
    quad.LoadTexture(64, 64, GL_RGBA, green.rgba.data(), 0);
    EXPECT_EQ(Draw(quad), "GG GG");
    const unsigned own = quad.GetTexture(0);
    quad.LoadTexture(64, 64, GL_RGBA, green.rgba.data(), 0);
    EXPECT_EQ(quad.GetTexture(0), own);
    quad.SetTexture(quarters_, 0);
    EXPECT_FALSE(glIsTexture(own));
  }
  EXPECT_TRUE(glIsTexture(quarters_));
  NormalPlay other(2, 1, 0, 0, nullptr);
  other.SetNoVideoTexture(quarters_);
  EXPECT_EQ(Draw(other), kQuarters);
}

TEST_F(EffectsTest, ThePageTurnsAndShowsTheSnapshotUprightAtItsEnd) {
  RotatePage page(2, 1);
  Picture snapshot = Quarters();
  for (int row = 0; row < 32; row++) {  // as glReadPixels stores it: the bottom row first
    std::swap_ranges(&snapshot.rgba[256 * row], &snapshot.rgba[256 * (row + 1)],
                     &snapshot.rgba[256 * (63 - row)]);
  }
  page.LoadTexture(64, 64, GL_RGBA, snapshot.rgba.data(), 0);

  page.SetXYAngle(0, 60);
  Draw(page);
  EXPECT_EQ(Letters(context_.Read(), {30, 210}, {210, 120, 30}, ".G k. .Y"), ".G k. .Y");
  for (const int direction : {0, 1}) {
    page.SetDirect(direction);
    page.SetXYAngle(0, 180);
    EXPECT_EQ(Draw(page), kQuarters) << direction;
  }
}

TEST_F(EffectsTest, TheBorderFramesThePictureInTheColourOfItsTexture) {
  Picture red(10, 10), blue(10, 10);
  red.Fill(0, 0, 10, 10, {255, 0, 0});
  blue.Fill(0, 0, 10, 10, {0, 0, 255});
  const unsigned selected = MakeTexture(red), normal = MakeTexture(blue);
  NormalPlay quad(1, 1, 0, 0, nullptr);
  quad.SetBorderColor(selected, normal);
  for (const bool on : {false, true}) {
    quad.SetSelected(on, 0);
    Draw(quad, kDrawSelectionMark);
    EXPECT_EQ(BoundsOf(on ? 'R' : 'B', context_.Read()), (Bounds{59, 59, 180, 180}));
  }
  glDeleteTextures(1, &selected);
  glDeleteTextures(1, &normal);
}

TEST_F(EffectsTest, EdgesShowWhite) {
  Picture picture(240, 240);
  picture.Fill(120, 0, 120, 240, {255, 0, 0});
  CircleDetection edges(2, 1, nullptr);
  edges.LoadTexture(240, 240, GL_RGBA, picture.rgba.data(), 0);
  Draw(edges);
  EXPECT_EQ(Letters(context_.Read(), {118, 119, 120, 121}, {120}, ""), "kWWk");
}

TEST_F(EffectsTest, AFilterRunsItsCallersShader) {
  const char* vertexShader =
      "attribute vec4 vPosition; uniform mat4 projection, modelView;"
      "void main() { gl_Position = projection * modelView * vPosition; }";
  const char* fragmentShader =
      "precision mediump float; uniform float lightpos;"
      "void main() { gl_FragColor = vec4(lightpos / 5.0); }";
  FilterBase filter(vertexShader, fragmentShader, 1);
  filter.SetPosition({7.5f, 0, 0}, true, 0);
  EXPECT_EQ(Draw(filter), "ww ww");
  FilterBase broken(vertexShader, "no shader", 1);
  EXPECT_EQ(Draw(broken), "kk kk");
}

TEST_F(EffectsTest, RipplesShiftThePicture) {
  WaterDrop ripple(2, 1);
  ripple.SetTexture(quarters_, 0);
  // The texture's first row is its top one, the view's its bottom one.
  EXPECT_EQ(Draw(ripple), "BY RG");
}

TEST_F(EffectsTest, AVideoViewShowsItsDecorations) {
  Picture white(8, 8);
  white.Fill(0, 0, 8, 8, {255, 255, 255});
  const unsigned text = MakeTexture(white);
  NormalPlay video(1, 1, 0, 0, &window_);
  const auto isLit = [&](int x, int y) { return context_.Read().At(x, 239 - y).red > 0; };
  const auto draw = [&] {
    Clear();
    video.DrawSelf(0);
  };

  video.SetOSDTexture(text);
  draw();
  EXPECT_TRUE(isLit(70, 234));
  EXPECT_FALSE(isLit(120, 135));
  video.ShowOSD(false);
  video.StartAnimation(0);
  video.PutInfo(text, 0);
  video.ShowInfo(true);
  draw();
  EXPECT_FALSE(isLit(70, 234));
  EXPECT_EQ(BoundsOf('W', context_.Read()).left, 78);  // the information bar
  EXPECT_TRUE(isLit(106, 120) || isLit(134, 120));     // the ring, one side of which may be black
  video.SetIsAnimation(0, true);
  draw();
  EXPECT_EQ(BoundsOf('W', context_.Read()).right, -1);
  video.SetIsAnimation(0, false);
  video.StopAnimation(0);

  ExpandFrameDraw frame(10, 60, 90, 180);
  video.AddFrame(&frame);
  video.UpdateFrame(60, 10, 180, 270, 0, false, false);
  video.UpdateFrame(60, 10, 0, 10, 1, false, false);  // there is no such frame
  draw();
  EXPECT_EQ(BoundsOf('R', context_.Read()).right, -1);
  video.ShowFrame(true);
  draw();
  EXPECT_EQ(BoundsOf('R', context_.Read()).left, 119);
  draw();
  EXPECT_FALSE(isLit(106, 120) || isLit(134, 120));
  glDeleteTextures(1, &text);
}
