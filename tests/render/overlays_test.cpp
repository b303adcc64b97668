#include "render/overlays/circle_frame.h"
#include "render/overlays/loading_ring.h"
#include "render/overlays/logo_sweep.h"
#include "render/overlays/outline_frames.h"
#include "render/overlays/selection_box.h"
#include "surface_test.h"

namespace {

class OverlaysTest : public SurfaceTest {
 protected:
  Picture Draw(ISurface& surface) {
    Clear();
    surface.DrawSelf(0);
    return context_.ReadPixels();
  }

  // Returns a pixel's brightness. Red is enough for this, because the pictures in question are
  // grey.
  int Level(const Picture& view, int x, int y) { return view.At(x, view.height - 1 - y).red; }
};

}  // namespace

TEST_F(OverlaysTest, SelectionBoxCoversTheOutermostPixelsOfAnyViewport) {
  SelectedBox box;
  for (const int size : {240, 97}) {
    glViewport(0, 0, size, size);
    const Picture view = Draw(box);
    for (int y = 0; y < size; y++) {
      for (int x = 0; x < size; x++) {
        const bool isBorder = x == 0 || y == 0 || x == size - 1 || y == size - 1;
        const Colour colour = view.At(x, view.height - 1 - y);
        ASSERT_EQ(colour.red, isBorder ? 240 : 0) << x << ", " << y;
        ASSERT_EQ(colour.green, isBorder ? 80 : 0) << x << ", " << y;
      }
    }
  }
}

TEST_F(OverlaysTest, LensCircleHasTheRightPositionAndSize) {
  CircleFrame circle(1);
  circle.UpdateDiameter(0.5f);
  circle.SetPosition({0.25f, 0, 0});
  EXPECT_EQ(BoundsOf('R', Draw(circle)), (Bounds{89, 60, 209, 179}));
}

TEST_F(OverlaysTest, OutlineFramesHaveTheRightPositionAndSize) {
  SixFrameDraw patch(1.7f, 10, 50, 0, 60, 1);
  EXPECT_EQ(BoundsOf('R', Draw(patch)), (Bounds{146, 119, 226, 211}));
  ExpandFrameDraw rectangle(10, 60, 90, 180);
  EXPECT_EQ(BoundsOf('R', Draw(rectangle)), (Bounds{59, 34, 120, 205}));
}

// If a small view reaches over the pole, the sides of its outline cross each other.
TEST_F(OverlaysTest, OutlineSidesCrossWhenTheViewReachesOverThePole) {
  SixFrameDraw frame(1.7f, 50, 110, 0, 60, 1);
  EXPECT_EQ(ColourRunsInColumn(Draw(frame), 120), "k0 R101 k103 R142 k144");
}

// When a small view is zoomed in far, its end azimuth is less than its start azimuth.
TEST_F(OverlaysTest, OutlineAcceptsAnEndBeforeItsStart) {
  SixFrameDraw frame(1.7f, 0, 30, 0, 60, 1);
  frame.UpdatePosition(10, 50, 36.35f, 23.65f);
  const Picture view = Draw(frame);
  EXPECT_GT(BoundsOf('R', view).top, 0);
  frame.UpdatePosition(10, 50, 0, 1e30f);
  Draw(frame);
}

TEST_F(OverlaysTest, PanoramaOutlineAcceptsAzimuthsOutside0To360) {
  const struct {
    float start, end;
    int left, right;  // the azimuths at which the outline's sides are expected
  } kCases[] = {{350, 10, 350, 360}, {-30, -10, 330, 350}, {-10, 20, 0, 20}, {400, 420, 40, 60}};
  ExpandFrameDraw frame(0, 0, 0, 0);
  for (const auto& [start, end, left, right] : kCases) {
    frame.UpdatePosition(60, 10, start, end);
    const Bounds bounds = BoundsOf('R', Draw(frame));
    ExpandFrameDraw expected(10, 60, left, right);
    EXPECT_EQ(bounds, BoundsOf('R', Draw(expected))) << start << " to " << end;
  }
}

TEST_F(OverlaysTest, LoadingRingFadesFromWhiteToBlackAndCanBeRotated) {
  constexpr int kRadius = 15;
  ToursLoading ring(0.15f, 0.1f, 1);
  Picture view = Draw(ring);
  EXPECT_NEAR(Level(view, 120, 120 + kRadius - 1), 193, 4);
  EXPECT_NEAR(Level(view, 120 - kRadius, 120), 129, 4);
  EXPECT_NEAR(Level(view, 120, 120 - kRadius), 62, 4);
  ring.setRotate({0, 0, 90});
  view = Draw(ring);
  EXPECT_NEAR(Level(view, 120, 120 + kRadius - 1), 129, 4);
  EXPECT_NEAR(Level(view, 120 - kRadius, 120), 65, 4);
  EXPECT_NEAR(Level(view, 120, 120 - kRadius), 254, 4);
}

TEST_F(OverlaysTest, ResetPositionUndoesTheLoadingRingsZoom) {
  ToursLoading ring(0.15f, 0.1f, 1);
  const Picture usual = Draw(ring);
  ring.setZoom(0.5f);
  EXPECT_NE(Draw(ring).rgba, usual.rgba);
  ring.ResetPosition();
  EXPECT_EQ(Draw(ring).rgba, usual.rgba);
}

TEST_F(OverlaysTest, BandOfLightIsVisibleOnTheLogoOnlyWhileLoading) {
  const unsigned logo = CreateTexture(Picture(24, 24));
  ImageLoading loading(1);
  loading.SetTexture(logo);
  loading.SetTextureWH(24, 168);
  EXPECT_EQ(Level(Draw(loading), 120, 120), 0);
  loading.StartAnimation();
  const Picture view = Draw(loading);
  EXPECT_NEAR(Level(view, 120, 120), 250, 20);
  EXPECT_NEAR(Level(view, 109, 120), 143, 20);
  EXPECT_NEAR(Level(view, 130, 120), 143, 20);
  loading.StopAnimation();
  EXPECT_EQ(Level(Draw(loading), 120, 120), 0);
  glDeleteTextures(1, &logo);

  // Outside the band of light that moves across the logo, even a white logo appears black. Here,
  // the whole path of the band lies beside the logo.
  Picture white(24, 24);
  white.Fill(0, 0, 24, 24, {255, 255, 255});
  const unsigned whiteLogo = CreateTexture(white);
  loading.SetTexture(whiteLogo);
  loading.SetTextureWH(24, 500);
  loading.StartAnimation();
  EXPECT_EQ(Level(Draw(loading), 120, 120), 0);
  glDeleteTextures(1, &whiteLogo);
}
