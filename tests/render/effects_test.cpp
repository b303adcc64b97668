/*
 * Draws quads, filters, effects and decorated video views into a small view, and checks the
 * colours that come back. Draw clears the view, draws a single pass and returns one letter from
 * the middle of each quarter, so a missing, mirrored or turned picture gives other letters. The
 * view keeps what was drawn last, so a test can call Draw and then read other pixels or the bounds
 * of a colour. The fixture owns the four-coloured texture, and the surfaces only borrow it.
 */
#include "render/dual_lens/dual_fisheye_sphere.h"
#include "render/effects/edge_picture.h"
#include "render/effects/filter.h"
#include "render/effects/page_turn.h"
#include "render/effects/quad.h"
#include "render/effects/ripple.h"
#include "render/overlays/logo_sweep.h"
#include "render/overlays/outline_frames.h"
#include "render/panorama_view.h"
#include "surface_test.h"

namespace {

const std::vector<int> kMiddleColumns = {60, 180};
// Rows are counted from the bottom, so the upper one comes first and the letters read like the
// picture.
const std::vector<int> kMiddleRows = {180, 60};
const std::string kQuarters = "RG BY";

class EffectsTest : public SurfaceTest {
 protected:
  ~EffectsTest() override { glDeleteTextures(1, &quarters_); }

  static Picture Quarters() {
    Picture picture(64, 64);
    test_support::QuadrantsPainter({255, 0, 0}, {0, 255, 0}, {0, 0, 255}, {255, 255, 0})(picture, 0,
                                                                                         0);
    return picture;
  }

  std::string Draw(ISurface& surface, int pass = 0) {
    Clear();
    surface.DrawSelf(pass);
    return ColourLetters(context_.ReadPixels(), kMiddleColumns, kMiddleRows, "");
  }

  const unsigned quarters_ = CreateTexture(Quarters());
};

}  // namespace

TEST_F(EffectsTest, QuadShowsThePictureAndCanZoomIn) {
  NormalPlay quad(2, 1);
  quad.SetTexture(quarters_);
  EXPECT_EQ(Draw(quad), kQuarters);

  // At zoom 2, half of the picture is visible in each direction, so its centre can move by at most
  // 0.25. The first pan is limited to 0.25 and -0.25, which leaves only the green quarter.
  quad.SetPictureZoom(2);
  quad.SetPicturePan({0.4f, -0.4f});  // beyond the picture's edges, so it is limited
  EXPECT_EQ(Draw(quad), "GG GG");
  quad.SetPicturePan({0, 0.25f});
  quad.SetPictureZoom(0.5f);  // below 1, so it is ignored
  EXPECT_EQ(Draw(quad), "BY BY");
  quad.SetPictureZoom(1);
  EXPECT_EQ(Draw(quad), kQuarters);
}

TEST_F(EffectsTest, SurfacesDontChangeOrDeleteTheCallersTextures) {
  Picture green(64, 64);
  green.Fill(0, 0, 64, 64, {0, 255, 0});
  {
    NormalPlay quad(2, 1);
    quad.SetTexture(quarters_);
    // The quad has to use a texture of its own here. If it loaded the green picture into the one
    // it was given, quarters_ would be green below.
    quad.LoadTexture(64, 64, GL_RGBA, green.rgba.data());
    EXPECT_EQ(Draw(quad), "GG GG");
    quad.SetTexture(quarters_);
    EXPECT_EQ(Draw(quad), kQuarters);
  }
  EXPECT_TRUE(glIsTexture(quarters_));
  NormalPlay other(2, 1);
  other.SetNoVideoTexture(quarters_);
  EXPECT_EQ(Draw(other), kQuarters);
}

TEST_F(EffectsTest, TurnedPageShowsTheSnapshotUpright) {
  RotatePage page(2, 1);
  Picture snapshot = Quarters();
  // Swaps each row of 256 bytes with its mirror image: 0 with 63, and at last 31 with 32. The loop
  // stops halfway, as going on would swap them back.
  for (int row = 0; row < 32; row++) {  // put the bottom row first, as glReadPixels does
    std::swap_ranges(&snapshot.rgba[256 * row], &snapshot.rgba[256 * (row + 1)],
                     &snapshot.rgba[256 * (63 - row)]);
  }
  page.LoadTexture(64, 64, GL_RGBA, snapshot.rgba.data());

  page.SetXYAngle(0, 60);
  Draw(page);
  EXPECT_EQ(ColourLetters(context_.ReadPixels(), {30, 210}, {210, 120, 30}, ".G k. .Y"),
            ".G k. .Y");
  page.SetDirect(1);  // back
  Draw(page);
  EXPECT_EQ(ColourLetters(context_.ReadPixels(), {30, 210}, {210, 30}, ""), "Rk Bk");
  // At 180 degrees the page is fully turned, and both directions must end with the same upright
  // picture.
  for (const int direction : {0, 1}) {
    page.SetDirect(direction);
    page.SetXYAngle(0, 180);
    EXPECT_EQ(Draw(page), kQuarters) << direction;
  }
}

TEST_F(EffectsTest, BorderSurroundsThePictureInTheColourOfItsTexture) {
  Picture red(10, 10), blue(10, 10);
  red.Fill(0, 0, 10, 10, {255, 0, 0});
  blue.Fill(0, 0, 10, 10, {0, 0, 255});
  const unsigned selected = CreateTexture(red), normal = CreateTexture(blue);
  NormalPlay quad(1, 1);
  quad.SetBorderColor(selected, normal);
  for (const bool isSelected : {false, true}) {
    quad.SetSelected(isSelected);
    Draw(quad, kDrawSelectionMark);
    // The border is centred in the view: 59 pixels stay free on the left, and 239 - 180 = 59 on
    // the right.
    EXPECT_EQ(BoundsOf(isSelected ? 'R' : 'B', context_.ReadPixels()), (Bounds{59, 59, 180, 180}));
  }
  glDeleteTextures(1, &selected);
  glDeleteTextures(1, &normal);
}

TEST_F(EffectsTest, EdgesAppearWhite) {
  Picture picture(240, 240);
  picture.Fill(120, 0, 120, 240, {255, 0, 0});
  CircleDetection edges(2, 1);
  edges.LoadTexture(240, 240, GL_RGBA, picture.rgba.data());
  Draw(edges);
  // The picture turns red between the columns 119 and 120, and the pixels on both sides of this
  // edge must become white.
  EXPECT_EQ(ColourLetters(context_.ReadPixels(), {118, 119, 120, 121}, {120}, ""), "kWWk");
}

TEST_F(EffectsTest, FilterUsesTheCallersShaders) {
  const char* vertexShader =
      "attribute vec4 vPosition; uniform mat4 projection, modelView;"
      "void main() { gl_Position = projection * modelView * vPosition; }";
  const char* fragmentShader =
      "precision mediump float; uniform float lightpos;"
      "void main() { gl_FragColor = vec4(lightpos / 5.0); }";
  FilterBase filter(vertexShader, fragmentShader, 1);
  filter.SetLightPosition(7.5f);
  EXPECT_EQ(Draw(filter), "ww ww");
  // A shader that doesn't compile must leave the view black and not end the program.
  FilterBase broken(vertexShader, "no shader", 1);
  EXPECT_EQ(Draw(broken), "kk kk");
}

TEST_F(EffectsTest, PicturesWith16BitPixelsHaveTheRightColours) {
  constexpr int kSize = 16;
  // With GL_RGB, LoadTexture gets two bytes per pixel: 5 bits of red, 6 of green and 5 of blue,
  // from the highest bit down. 0xf800 sets only the red bits, and 0x001f only the blue ones.
  std::vector<uint16_t> pixels(kSize * kSize, 0xf800);                            // red above
  std::fill(pixels.begin() + kSize * kSize / 2, pixels.end(), uint16_t{0x001f});  // blue below
  NormalPlay quad(2, 1);
  quad.LoadTexture(kSize, kSize, GL_RGB, pixels.data());
  EXPECT_EQ(Draw(quad), "RR BB");
}

// SetScale enlarges a quad. For other surfaces, a scale of 2 halves the field of view, horizontally
// and vertically.
TEST_F(EffectsTest, ScaleNarrowsTheFieldOfViewOrEnlargesAQuad) {
  const char* const kVertexShader = R"(
attribute vec4 vPosition;
attribute vec2 aTexCoor;
uniform mat4 projection;
uniform mat4 modelView;
varying vec2 c;
void main() { c = aTexCoor; gl_Position = projection * modelView * vPosition; })";
  // Writes the texture coordinates as colours, so the red and green of a pixel tell which part of
  // a picture would appear there.
  const char* const kFragmentShader = R"(
precision highp float;
varying vec2 c;
void main() { gl_FragColor = vec4(c, 0.0, 1.0); })";
  FilterBase filter(kVertexShader, kFragmentShader, 1);
  // Returns which fraction of the picture's width appears between the columns 10 and 230 of the
  // view, and which fraction of its height between the rows 10 and 230.
  const auto measureVisiblePart = [&](float scale) {
    filter.SetScale({scale, 1, 1});
    filter.DrawSelf(0);
    const Picture view = context_.ReadPixels();
    return std::pair{(view.At(230, 120).red - view.At(10, 120).red) / 255.0,
                     std::abs(view.At(120, 230).green - view.At(120, 10).green) / 255.0};
  };
  const auto [width, height] = measureVisiblePart(1);
  const auto [narrowWidth, narrowHeight] = measureVisiblePart(2);
  // The visible width is proportional to the tangent of half the field of view. Going from 60 to
  // 30 degrees leaves 0.268 / 0.577 = 0.46 of it, not half.
  const double ratio = std::tan(15 * kDegree) / std::tan(30 * kDegree);
  EXPECT_NEAR(narrowWidth, width * ratio, 0.02);
  EXPECT_NEAR(narrowHeight, height * ratio, 0.02);

  NormalPlay quad(1, 1);
  quad.SetTexture(quarters_);
  Draw(quad);
  const Bounds usual = BoundsOf('G', context_.ReadPixels());
  quad.SetScale({2, 1, 1});
  Draw(quad);
  const Bounds wide = BoundsOf('G', context_.ReadPixels());
  // The green quarter ends at the quad's right edge. Column 120 is the centre, so the distance
  // from it doubles, while the top stays because only x is scaled.
  EXPECT_NEAR(wide.right - 120, 2 * (usual.right - 120), 1);
  EXPECT_EQ(wide.top, usual.top);
}

// The view in this test is twice as wide as it is high.
TEST_F(EffectsTest, QuadAdaptsToTheViewsAspectRatio) {
  NormalPlay quad(1, 1);
  quad.SetTexture(quarters_);
  glViewport(0, 0, 240, 120);
  quad.ReSetBuffer(2);
  Draw(quad);
  // The quad takes half of the view in each direction, 120 by 60 pixels, and red is its upper left
  // quarter, about 60 by 30.
  EXPECT_EQ(BoundsOf('R', context_.ReadPixels()), (Bounds{60, 60, 118, 89}));
}

TEST_F(EffectsTest, RippleShowsThePicture) {
  WaterDrop ripple(2, 1);
  ripple.SetTexture(quarters_);
  // The ripple draws the first row of the texture at the bottom, so this picture is upside down.
  EXPECT_EQ(Draw(ripple), "BY RG");
}

// Spheres are derived from BaseScreen, so they must show the same decorations as other video views.
TEST_F(EffectsTest, SpheresShowLoadingRingOutlineFramesAndBorder) {
  Picture blue(1, 1);
  blue.Fill(0, 0, 1, 1, {0, 0, 255});
  const unsigned blueTexture = CreateTexture(blue);
  worldmap_sphere worldMap(1.5f, 1);
  SphereStitch2 lensCircles(1.5f, 1);
  lensCircles.SetDistortion(
      std::make_shared<DistortionTable>(DistortionTable{{{0, 0}, {90, 90}}, 90}));
  ExpandFrameDraw frame(10, 60, 90, 180);
  for (BaseScreen* screen : std::initializer_list<BaseScreen*>{&worldMap, &lensCircles}) {
    const auto isLit = [&](int x, int y) { return context_.ReadPixels().At(x, y).red > 0; };
    screen->SetBorderColor(0, blueTexture);
    screen->AddFrame(&frame);
    Draw(*screen, kDrawSelectionMark);
    EXPECT_EQ(BoundsOf('B', context_.ReadPixels()), (Bounds{0, 0, 239, 239}));
    // A right edge of -1 means that the colour isn't found. The frame has been added, but stays
    // hidden until ShowFrame.
    EXPECT_EQ(BoundsOf('R', context_.ReadPixels()).right, -1);
    EXPECT_FALSE(isLit(106, 120) || isLit(134, 120));
    screen->ShowFrame(true);
    screen->StartAnimation();
    Draw(*screen);
    EXPECT_EQ(BoundsOf('R', context_.ReadPixels()).left, 59);
    EXPECT_TRUE(isLit(106, 120) || isLit(134, 120));
  }
  glDeleteTextures(1, &blueTexture);
}

TEST_F(EffectsTest, VideoViewShowsItsDecorationsWhenTheyAreTurnedOn) {
  Picture white(8, 8);
  white.Fill(0, 0, 8, 8, {255, 255, 255});
  const unsigned text = CreateTexture(white);
  NormalPlay video(1, 1);
  // Here y counts from the top, unlike in the pictures that ReadPixels returns.
  const auto isLit = [&](int x, int y) { return context_.ReadPixels().At(x, 239 - y).red > 0; };
  const auto draw = [&] {
    Clear();
    video.DrawSelf(0);
  };

  video.SetOSDTexture(text);
  draw();
  EXPECT_TRUE(isLit(70, 234));
  EXPECT_FALSE(isLit(120, 135));
  video.ShowOSD(false);
  video.StartAnimation();
  video.PutInfo(text);
  video.ShowInfo(true);
  draw();
  EXPECT_FALSE(isLit(70, 234));
  EXPECT_EQ(BoundsOf('W', context_.ReadPixels()).left, 78);  // the information bar is visible
  EXPECT_TRUE(isLit(106, 120) || isLit(134, 120));  // one side of the loading ring may be black
  // While this is set, the information bar is hidden although ShowInfo is still on.
  video.SetIsAnimation(true);
  draw();
  EXPECT_EQ(BoundsOf('W', context_.ReadPixels()).right, -1);
  video.SetIsAnimation(false);
  video.StopAnimation();

  // Replace the loading ring with the logo. The logo has no picture here, so only its band of light
  // is visible.
  auto logo = std::make_unique<ImageLoading>(1);
  logo->SetTextureWH(240, 600);
  video.SetLoading(std::move(logo));
  video.StartAnimation();
  draw();
  EXPECT_TRUE(isLit(120, 120));
  video.StopAnimation();

  ExpandFrameDraw frame(10, 60, 90, 180);
  video.AddFrame(&frame);
  video.UpdateFrame(60, 10, 180, 270, 0);
  video.UpdateFrame(60, 10, 0, 10, 1);  // there is no frame with index 1, so this does nothing
  draw();
  EXPECT_EQ(BoundsOf('R', context_.ReadPixels()).right, -1);
  video.ShowFrame(true);
  draw();
  // The frame's left edge is now at 180 degrees, so 180 / 360 * 240 = 120, and the line begins one
  // pixel before it. If the update with index 1 had changed the frame, its edge would be at 0
  // degrees.
  EXPECT_EQ(BoundsOf('R', context_.ReadPixels()).left, 119);
  draw();
  EXPECT_FALSE(isLit(106, 120) || isLit(134, 120));
  glDeleteTextures(1, &text);
}
