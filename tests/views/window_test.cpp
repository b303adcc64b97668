/*
 * Draws fisheye pictures in windows and judges the result by pixels read back from a GL context,
 * or by the positions and rotations that a window reports. The fixture owns one context, one set
 * of drawables that several windows can share, and a window that already shows a four-coloured
 * picture. Its helpers send pointer input, draw, and reduce a row of pixels to a string such as
 * "rg". Movements continue after the call that starts them, so tests poll for their end with
 * WaitUntil. Rows in a Picture count from the top, but a Viewport counts from the bottom.
 */
#include "views/window.h"

#include <GLES2/gl2.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <future>
#include <string>
#include <thread>

#include "test_gl/gl_context.h"
#include "view_surfaces.h"
#include "views/image_file.h"

namespace {

using namespace std::chrono_literals;
using test_support::ColourLetter;
using test_support::Picture;

// 600 divides by 2 and by 3, so borders between the parts of a layout fall on whole pixels: 300
// for halves, 200 and 400 for thirds. Many sample points and clicks below depend on this size.
constexpr int kSize = 600;
constexpr Viewport kWholeView{0, 0, kSize, kSize};

// Waits until another thread has made the condition true. Returns false after 30 seconds.
template <typename Condition>
bool WaitUntil(const Condition& condition) {
  const auto deadline = base::Clock::now() + 30s;
  // The condition runs on the calling thread, so it may draw. It is tested before the clock, so a
  // condition that is already true succeeds without a wait.
  while (!condition()) {
    if (base::Clock::now() > deadline) return false;
    std::this_thread::sleep_for(10ms);
  }
  return true;
}

// Shows the test picture from CompassPicture in a new window.
class WindowTest : public testing::Test {
 protected:
  WindowTest() {
    ShowPicture(window_, test_support::CompassPicture(256, 256));
    window_.SetWindowWidthHeight(kSize, kSize);
  }
  // This body runs before the members are destroyed, so the context still exists and can report a
  // GL error left by an earlier call. A test that ends with a bare Draw() relies on this check.
  ~WindowTest() override { EXPECT_EQ(glGetError(), unsigned{GL_NO_ERROR}); }

  static void ShowPicture(ParametricManagerV2& window, const Picture& picture) {
    window.LoadTexture(picture.width, picture.height, picture.rgba.data());
    // The lens circle is centred and its radius follows the height: a 256 x 256 picture gets the
    // centre 128, 128 and the radius 120.
    window.SetFishEyeParameter(picture.width / 2, picture.height / 2, picture.height * 120 / 256, 0,
                               0, 0, 0);
  }

  Picture Draw(ParametricManagerV2& window) {
    glViewport(0, 0, kSize, kSize);
    // Black makes places that nothing covers differ from the picture's colours. The alpha of 1
    // gives them an alpha byte of 255, which the test of the loading ring takes into account.
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    window.Draw(surfaces_.ForWindows(), kWholeView);
    return context_.ReadPixels();
  }
  Picture Draw() { return Draw(window_); }

  // Draws the test picture in a layout, or at some step of the change to another layout.
  Picture DrawTransition(int layout, LayoutTransition transition) {
    // The snapshot is filled in by hand and drawn directly, so a test can choose an exact step of
    // a transition instead of waiting for it. Only the texture and its size come from the window.
    WindowSnapshot snapshot;
    // These are the values that ShowPicture computes for the 256 x 256 picture from the
    // constructor. They must change together with that picture.
    snapshot.window.lenses[0] = {{128, 128}, 120, {}};
    snapshot.window.layout = layout;
    snapshot.window.transition = transition;
    snapshot.picture =
        window_.GetTexture(&snapshot.window.pictureWidth, &snapshot.window.pictureHeight);
    glClear(GL_COLOR_BUFFER_BIT);
    surfaces_.multiView.Draw(snapshot, kWholeView);
    return context_.ReadPixels();
  }

  // Returns the colours of evenly spaced points in one row of the window, one letter for each
  // point.
  static std::string ColoursAlongRow(const Picture& view, int left, int right, int y, int points) {
    std::string letters;
    for (int i = 0; i < points; ++i) {
      // Takes the middle of each of the equal sections, which keeps the points away from borders.
      // From 150 to 450 with two points, x is 150 + 300 * 1 / 4 = 225 and then 150 + 300 * 3 / 4 =
      // 375.
      const int x = left + (right - left) * (2 * i + 1) / (2 * points);
      letters += static_cast<char>(std::tolower(ColourLetter(view.At(x, y))));
    }
    return letters;
  }

  // Presses, makes ten equal moves and releases. The time sets the speed of the pointer, which
  // matters for flicks; with 0ms the moves follow each other without a pause. The last move
  // already reaches the end point, so the release adds no distance.
  void Drag(int fromX, int fromY, int toX, int toY, base::milliseconds time, int installMode = 0) {
    constexpr int kMoves = 10;
    window_.DoTapOrMouseDown(fromX, fromY);
    for (int i = 1; i <= kMoves; ++i) {
      std::this_thread::sleep_for(time / kMoves);
      window_.DoTapOrMouseMove(fromX + (toX - fromX) * i / kMoves,
                               fromY + (toY - fromY) * i / kMoves, installMode);
    }
    window_.DoTapOrMouseUp(toX, toY, installMode);
  }

  Vector3<float> Rotation(int subView) {
    return window_.GetTransformVector(VectorKind::kRotation, false, subView);
  }
  Vector3<float> Position() { return window_.GetTransformVector(VectorKind::kPosition, false, 0); }

  // The context must stay the first member: it is then created before the drawables and the
  // window, and destroyed after them, so they can use GL during their whole life.
  const test_support::GlContext context_{kSize, kSize};
  ViewSurfaces surfaces_;
  ParametricManagerV2 window_;
};

}  // namespace

TEST_F(WindowTest, EveryLayoutShowsTheRightPartsOfThePicture) {
  struct Part {
    int layout, left, right, y;
    const char* colours;
  };
  // Each entry gives a layout, a horizontal range, a row and the colours expected there from left
  // to right. The picture has red and green above blue and yellow, so the full strip in
  // kTwoViewsAndStrip reads "rgyb", clockwise around the picture.
  const Part parts[] = {
      {kPlainPicture, 150, 450, 150, "rg"},
      {kPlainPicture, 150, 450, 450, "by"},
      {kTwoStrips, 0, 600, 150, "yb"},
      {kTwoStrips, 0, 600, 450, "rg"},
      {kFourViews, 0, 300, 400, "rg"},
      {kFourViews, 300, 600, 400, "gy"},
      {kFourViews, 0, 300, 100, "yb"},
      {kFourViews, 300, 600, 100, "br"},
      {kTwoViewsAndStrip, 0, 300, 150, "rg"},
      {kTwoViewsAndStrip, 300, 600, 150, "br"},
      {kTwoViewsAndStrip, 0, 600, 500, "rgyb"},
      {kFiveViewsAndOverview, 100, 300, 100, "rg"},
      {kFiveViewsAndOverview, 100, 300, 300, "by"},
  };
  for (const Part& part : parts) {
    window_.SwitchMode(part.layout, false);
    // The length of the expected string also sets the number of points. "rgyb" from 0 to 600 is
    // read at 75, 225, 375 and 525.
    EXPECT_EQ(
        ColoursAlongRow(Draw(), part.left, part.right, part.y, std::string(part.colours).size()),
        part.colours)
        << "layout " << part.layout << " from " << part.left << " at " << part.y;
  }
}

// Both windows draw with the same surfaces_, so a setting that stayed behind in these drawables
// would show up in the next window. The other window therefore differs in picture size, selection,
// grid, view angle, layout and dual mode, and the comparison is exact to the byte.
TEST_F(WindowTest, DrawingAnotherWindowDoesNotChangeThisOne) {
  ParametricManagerV2 other;
  ShowPicture(other, test_support::CompassPicture(480, 240));
  other.SetSelected(true);
  other.EnableGrid(true);
  other.SetViewAngle(90);
  for (const int layout : {kFiveViewsAndOverview, kHemisphere, kPlainPicture}) {
    window_.SwitchMode(layout, false);
    const Picture before = Draw();
    for (const int otherLayout : {kFourViews, kCylinder}) {
      other.SwitchMode(otherLayout, false);
      other.SetDualMode(otherLayout == kCylinder);
      Draw(other);
      EXPECT_EQ(Draw().rgba, before.rgba) << "layout " << layout << " after " << otherLayout;
    }
  }
}

TEST_F(WindowTest, AClickOnTheOverviewTurnsTheSelectedViewToThatPoint) {
  // Click on a white dot in the overview. Afterwards the dot must be in the middle of the small
  // view.
  Picture dotted(256, 256);
  // The dot's middle is at 188, 88: to the right of the picture's centre at 128, 128 and above it,
  // so mirrored or swapped axes would be noticed.
  dotted.Fill(184, 84, 9, 9, {255, 255, 255});
  ShowPicture(window_, dotted);
  window_.SwitchMode(kFiveViewsAndOverview, false);

  // Returns the average position of the bright pixels in a square. Without such a pixel it records
  // a failure and returns 0, 0, which avoids a division by zero.
  const auto findWhiteDot = [](const Picture& view, int left, int top, int size) {
    int count = 0, x = 0, y = 0;
    for (int i = top; i < top + size; ++i) {
      for (int j = left; j < left + size; ++j) {
        if (view.At(j, i).green < 128) continue;
        ++count;
        x += j;
        y += i;
      }
    }
    EXPECT_GT(count, 0) << "no dot from " << left << ", " << top;
    return count ? std::pair(x / count, y / count) : std::pair(0, 0);
  };
  const auto [dotX, dotY] = findWhiteDot(Draw(), 0, 0, 400);
  window_.DoTapOrMouseDown(dotX, dotY);
  // The overview is not a sub-view, so a press on it reports -1, although it turns the selected
  // view.
  EXPECT_EQ(window_.PressedSubView(), -1);
  window_.DoTapOrMouseUp(dotX, dotY, 0);

  const auto [x, y] = findWhiteDot(Draw(), 400, 0, 200);
  EXPECT_NEAR(x, 500, 10);
  EXPECT_GT(y, 100 - 24);  // the dot is a little above the middle
  EXPECT_LT(y, 100 - 10);

  // The overview covers 400 x 400 pixels with its centre at 200, 200. This point is 100 to the
  // right and 50 up, so its direction is atan(100 / 50) = 63.4 degrees from the top, which appears
  // as a negative z.
  window_.DoTapOrMouseDown(300, 150);
  const Vector3<float> rotation = Rotation(0);
  EXPECT_NEAR(rotation.x, 46.0f, 0.1f);
  EXPECT_NEAR(rotation.z, -63.4f, 0.1f);
}

TEST_F(WindowTest, AFlickDoesNotMoveThePlainPictureOutOfTheWindow) {
  window_.SwitchMode(kHemisphere, false);
  Drag(300, 300, 500, 200, 50ms);
  window_.ClearAnimation();
  window_.SwitchMode(kPlainPicture, false);
  Drag(300, 400, 420, 250, 150ms);
  // Gives a movement that wrongly continues after the release time to become visible. At normal
  // size the picture has no room to move, so the position must still be zero.
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(Position(), Vector3<float>{});

  // An enlarged picture can be moved until its edge is at the window's edge, but no further.
  for (int i = 0; i < 10; ++i) window_.DoTapOrMouseWheel(1, 300, 300);
  // The drag is longer than the free space. The position must stop at exactly 1, where the left
  // half of the picture fills the window, so both points in the upper row are red.
  Drag(100, 300, 590, 300, 150ms);
  EXPECT_TRUE(WaitUntil([&] { return Position().x >= 1; }));
  EXPECT_FLOAT_EQ(Position().x, 1);
  EXPECT_EQ(ColoursAlongRow(Draw(), 0, 600, 150, 2), "rr");
}

TEST_F(WindowTest, AnEnlargedPictureCanBeDraggedToItsEdgesInWindowsOfAnyShape) {
  Picture picture(100, 100);
  picture.Fill(0, 0, 100, 100, {0, 255, 0});
  // The coloured edges are 5% of the picture's width. At scale 2 they are 60 pixels wide in the
  // 600-pixel window and 30 in the 300-pixel one, so a point 5 pixels from the window's edge hits
  // them only if the picture was moved right to its end.
  picture.Fill(0, 0, 5, 100, {255, 0, 0});
  picture.Fill(95, 0, 5, 100, {0, 0, 255});
  ShowPicture(window_, picture);
  for (const auto& [width, height] : {std::pair{600, 300}, {300, 600}}) {
    window_.SetWindowWidthHeight(width, height);
    window_.SetTransformVector(VectorKind::kScale, {2, 2, 2}, false, 0);
    const auto drag = [&](int from, int to) {
      // Ten drags across the whole window go far beyond the free space, which at scale 2 is half
      // the window's width on each side.
      for (int i = 0; i < 10; ++i) Drag(from, 100, to, 100, 0ms);
      glClear(GL_COLOR_BUFFER_BIT);
      // GL counts from the bottom, so kSize - height puts a smaller window at the top of the
      // surface, where the rows of the Picture begin.
      window_.Draw(surfaces_.ForWindows(), {0, kSize - height, width, height});
      return context_.ReadPixels();
    };
    EXPECT_EQ(ColourLetter(drag(0, width).At(5, 100)), 'R') << width << " x " << height;
    EXPECT_EQ(ColourLetter(drag(width, 0).At(width - 5, 100)), 'B') << width << " x " << height;
  }
}

TEST_F(WindowTest, AnEnlargedPictureStillFillsTheWindowAfterAResize) {
  Picture picture(100, 100);
  picture.Fill(0, 0, 100, 100, {255, 0, 0});
  ShowPicture(window_, picture);
  window_.SetWindowWidthHeight(600, 200);
  window_.SetTransformVector(VectorKind::kScale, {4, 4, 4}, false, 0);
  // Moves the picture to its limit in a window three times as wide as high. Draw() then uses a
  // square viewport without announcing the new size, and the old position would leave a black gap
  // at the left there.
  for (int i = 0; i < 20; ++i) Drag(0, 100, 600, 100, 0ms);
  EXPECT_EQ(ColoursAlongRow(Draw(), 0, 600, 300, 6), "rrrrrr");
}

TEST_F(WindowTest, AMovingEnlargedPictureStaysInTheWindowAfterAResizeOrReset) {
  window_.SetWindowWidthHeight(600, 200);
  window_.SetTransformVector(VectorKind::kScale, {4, 4, 4}, false, 0);
  // Starts to move the picture sideways to the position "end", in units of half the window's
  // height.
  const auto startMoving = [&](float end) {
    window_.StartAnimation({.kind = VectorKind::kPosition, .end = {end, 0, 0}, .steps = 50});
  };
  const auto waitUntilStill = [&] {
    return WaitUntil([&] { return !window_.NeedsContinuousRedraw(); });
  };
  // The limit is the window's width / height times (scale - 1). At 600 x 200 it is 3 * 3 = 9, and
  // after the resize to 200 x 600 it is 1/3 * 3 = 1. The animation still aims at 9 and must end at
  // the new limit.
  startMoving(9);  // until the picture's edge is at the window's edge
  window_.SetWindowWidthHeight(200, 600);
  ASSERT_TRUE(waitUntilStill());
  EXPECT_NEAR(Position().x, 1, 1e-4);

  // Opening another video resets the position and must stop the animation.
  startMoving(0.5f);
  window_.ResetPosition();
  ASSERT_TRUE(waitUntilStill());
  // 0.5 lies within the limit, so an animation that was still running would end there and not at
  // 0.
  EXPECT_EQ(Position().x, 0);
}

TEST_F(WindowTest, AViewTakesTheShorterWayAroundToAFollowedPoint) {
  window_.SwitchMode(kFourViews, false);
  // The start is -89 degrees plus two full turns. The point is 0.2 to the right of the middle and
  // 0.001 below it, so its direction is 90 + atan(0.001 / 0.2) = 90.29 degrees from the top, and
  // the view should turn by only 1.29 degrees.
  window_.SetTransformVector(VectorKind::kRotation, {45, 0, 720 - 89}, false, 0);
  window_.DoUpdateFrame({0.7f, 0.501f}, 0, false);
  // The extra turn has been removed at once. The tolerance of 1.3 allows for a view that has
  // already covered part or all of the 1.29 degrees.
  EXPECT_NEAR(Rotation(0).z, 360 - 89, 1.3f);
  EXPECT_TRUE(WaitUntil([&] { return !window_.NeedsContinuousRedraw(); }));
  EXPECT_NEAR(Rotation(0).z, 360 - 90.29f, 0.01f);
}

TEST_F(WindowTest, AnEnlargedPictureMovesExactlyWithThePointer) {
  constexpr int kWidth = 600, kHeight = 300, kRight = 100, kDown = 50;
  Picture picture(kWidth, kHeight);
  picture.Fill(0, 0, kWidth, kHeight, {0, 255, 0});
  // The drag begins at the corner of this red area.
  picture.Fill(0, 0, kWidth / 2, kHeight / 2, {255, 0, 0});
  ShowPicture(window_, picture);
  window_.SetWindowWidthHeight(kWidth, kHeight);
  // The corner of the red area is in the middle of the window, so it stays there at each zoom
  // until the drag. The smallest zoom leaves 600 * 0.5 / 2 = 150 pixels of room sideways and 75
  // downwards, enough for a drag of 100 and 50.
  for (const float zoom : {1.5f, 2.0f, 4.0f, 8.0f}) {
    window_.ResetPosition();
    window_.SetTransformVector(VectorKind::kScale, {zoom, zoom, zoom}, false, 0);
    window_.DoTapOrMouseDown(300, 150);
    // Small steps reveal rounding errors that add up. The pointer is not released before drawing,
    // so no flick can move the picture further.
    for (int i = 1; i <= kDown; ++i) window_.DoTapOrMouseMove(300 + 2 * i, 150 + i, 0);
    glClear(GL_COLOR_BUFFER_BIT);
    window_.Draw(surfaces_.ForWindows(), {0, kSize - kHeight, kWidth, kHeight});
    const Picture view = context_.ReadPixels();
    constexpr int kX = kWidth / 2 + kRight, kY = kHeight / 2 + kDown, kOffset = 8;
    EXPECT_EQ(ColourLetter(view.At(kX - kOffset, kY - kOffset)), 'R') << zoom;
    EXPECT_EQ(ColourLetter(view.At(kX + kOffset, kY - kOffset)), 'G') << zoom;
    EXPECT_EQ(ColourLetter(view.At(kX - kOffset, kY + kOffset)), 'G') << zoom;
  }
}

TEST_F(WindowTest, AnEnlargedSmallViewCannotLeaveThePicture) {
  window_.SwitchMode(kFourViews, false);
  // The wheel and the drags stay inside the lower left view. Afterwards its bottom rows must still
  // show the picture and no empty area.
  for (int i = 0; i < 50; ++i) window_.DoTapOrMouseWheel(1, 150, 450);
  for (int i = 0; i < 5; ++i) Drag(150, 310, 150, 590, 0ms);
  EXPECT_EQ(ColoursAlongRow(Draw(), 0, 300, 590, 2), "rg");
}

TEST_F(WindowTest, TheViewOfAWallCameraSpringsBackAndIgnoresClicks) {
  window_.SwitchMode(kHemisphere, false);
  // The last argument selects the wall installation. During the drag the rotation may pass 30
  // degrees, but after the release it must return to exactly 30.
  Drag(10, 300, 590, 300, 50ms, 1);
  EXPECT_GT(Rotation(0).y, 30);
  // The view must also spring back completely if a click interrupts its movement.
  window_.DoTapOrMouseDown(300, 300);
  window_.DoTapOrMouseUp(300, 300, 1);
  EXPECT_TRUE(WaitUntil([&] { return Rotation(0).y <= 30; }));
  EXPECT_FLOAT_EQ(Rotation(0).y, 30);

  window_.SwitchMode(kTiltedHemisphere, false);
  const Vector3<float> before = Rotation(0);
  window_.DoTapOrMouseDown(300, 300);
  // A short click must not start a movement. The pause after the release gives a wrongly started
  // one time to change the rotation.
  std::this_thread::sleep_for(5ms);
  window_.DoTapOrMouseUp(300, 300, 1);
  std::this_thread::sleep_for(50ms);
  EXPECT_EQ(Rotation(0), before);
}

TEST_F(WindowTest, ASmallerViewAngleDoesNotBreakAViewThatIsZoomedInFar) {
  window_.SetSelected(true);
  window_.SwitchMode(kFiveViewsAndOverview, false);
  window_.SetViewAngle(90);
  // Far more steps than needed, so the scale stops at its upper limit of 6.
  for (int i = 0; i < 300; ++i) window_.DoTapOrMouseWheel(1, 500, 100);
  EXPECT_FLOAT_EQ(window_.GetTransformVector(VectorKind::kScale, false, 0).x, 6);
  window_.SetViewAngle(60);
  // No pixels are compared here. Drawing with the smaller angle must simply work, and the fixture
  // checks for GL errors afterwards.
  Draw();
}

TEST_F(WindowTest, AClickFindsTheRightSubViewUpToTheLastPixel) {
  struct Click {
    int layout, x, y, subView;
  };
  // The size 601 divides evenly neither by 2 nor by 3. A coordinate of 601 equals the window's
  // width and must still count as the last column or row: plain division by half the width, 601 /
  // 300 = 2, would give a third column. The value -1 stands for a strip or overview that is no
  // sub-view.
  const Click clicks[] = {
      {kFourViews, 601, 601, 1},
      {kFourViews, 0, 0, 2},
      {kTwoViewsAndStrip, 601, 10, 1},
      {kTwoViewsAndStrip, 300, 500, -1},
      {kFiveViewsAndOverview, 10, 10, -1},
      {kFiveViewsAndOverview, 601, 601, 4},
      {kFiveViewsAndOverview, 500, 300, 1},
      {kTwoViewsStripAndOverview, 10, 590, 2},
  };
  window_.SetWindowWidthHeight(601, 601);
  for (const Click& click : clicks) {
    window_.SwitchMode(click.layout, false);
    window_.DoTapOrMouseDown(click.x, click.y);
    EXPECT_EQ(window_.PressedSubView(), click.subView)
        << "layout " << click.layout << " at " << click.x << ", " << click.y;
  }
}

TEST_F(WindowTest, AnAnimationReachesItsTargetAndCallsOnEndOnce) {
  std::promise<void> secondEnded;
  std::atomic<int> calls = 0;
  KEAnimation second{VectorKind::kPosition, false, 0, {2, 0, 0}, 5};
  // A promise accepts only one value, so a second call of this callback would throw.
  second.onEnd = [&] { secondEnded.set_value(); };
  KEAnimation first{VectorKind::kPosition, false, 0, {1, 0, 0}, 10};
  // The callback itself clears the animations and starts the next one, so the window must allow
  // such calls while it ends an animation. The second animation is captured by copy, callback
  // included.
  first.onEnd = [&, second] {
    ++calls;
    window_.ClearAnimation();
    window_.StartAnimation(second);
  };
  const long finished = window_.StartAnimation(first);
  EXPECT_NE(finished, 0);
  ASSERT_EQ(secondEnded.get_future().wait_for(30s), std::future_status::ready);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(window_.GetTransformVector(VectorKind::kPosition, false, 0), (Vector3<float>{2, 0, 0}));

  // The handle of an animation that has ended must not stop another animation.
  window_.StartAnimation({VectorKind::kRotation, false, 0, {0, 0, 1}, 1, true});
  window_.StopAnimation(finished);
  // This value is read after the call to StopAnimation, so a later increase proves that the new
  // animation is still running.
  const float z = Rotation(0).z;
  EXPECT_TRUE(WaitUntil([&] { return Rotation(0).z > z; }));
}

TEST_F(WindowTest, AGradualLayoutChangeEndsInTheNewLayout) {
  window_.SwitchMode(kFourViews, false);
  window_.SwitchMode(kTwoViewsStripAndOverview, true);
  EXPECT_EQ(window_.GetScreenMode(), kFourViews);
  // While the layout changes, no other animation can start, and 0 is returned in place of a
  // handle.
  EXPECT_EQ(window_.StartAnimation({VectorKind::kRotation, false, 0, {}, 1}), 0);
  Draw();
  // The condition doesn't draw, so the change must finish without further frames.
  EXPECT_TRUE(WaitUntil([&] { return window_.GetScreenMode() == kTwoViewsStripAndOverview; }));

  // The layout changes at once if the number of views differs.
  window_.SwitchMode(kTwoViews, true);
  EXPECT_EQ(window_.GetScreenMode(), kTwoViews);
  // kPanorama is never drawn, so a change from or to this layout isn't animated.
  window_.SwitchMode(kPanorama, true);
  window_.SwitchMode(kHemisphere, true);
  EXPECT_EQ(window_.GetScreenMode(), kHemisphere);
}

TEST_F(WindowTest, AGradualLayoutChangeStartsWithTheOldPictureAndEndsWithTheNew) {
  const auto draw = [&](int layout, LayoutTransition transition) {
    const Picture picture = DrawTransition(layout, transition);
    std::string letters;
    // Samples a grid of 6 x 6 points at 50, 150 and so on up to 550. Comparing colours instead of
    // bytes tolerates tiny differences along edges.
    for (int y = 50; y < kSize; y += 100)
      letters += ColoursAlongRow(picture, 0, kSize, y, 6) + "\n";
    return letters;
  };
  const std::string from = draw(kHemisphere, {});
  for (const int target : {kCylinder, kTiltedHemisphere}) {
    const std::string to = draw(target, {});
    // If both layouts looked the same, the comparisons below would prove nothing.
    ASSERT_NE(from, to);
    EXPECT_EQ(draw(kHemisphere, {target, 0}), from);
    EXPECT_EQ(draw(kHemisphere, {target, LayoutTransition::kSteps}), to);
  }
}

TEST_F(WindowTest, TransformVertexRedirectsAGradualLayoutChange) {
  constexpr int kTarget = kTwoViewsStripAndOverview;
  const LayoutTransition halfway = {kTarget, LayoutTransition::kSteps / 2};
  // These pictures must be taken first, because TransformVertex changes the shared multiView and
  // thereby later transitions.
  const auto usual = DrawTransition(kFourViews, halfway).rgba;
  const auto end = DrawTransition(kTarget, {}).rgba;

  VertexObjectImplV2& view = surfaces_.multiView;
  view.TransformVertex(kTarget, {0, 2, 0}, false, VectorKind{3}, 0);
  view.TransformVertex(kTarget, {0, 2, 0}, false, VectorKind::kPosition, 4);
  view.TransformVertex(11, {0, 2, 0}, false, VectorKind::kPosition, 0);
  EXPECT_EQ(DrawTransition(kFourViews, halfway).rgba, usual)
      << "there is no such kind, sub-view or layout";
  view.TransformVertex(kTarget, {0, 2, 0}, false, VectorKind::kPosition, 0);
  EXPECT_NE(DrawTransition(kFourViews, halfway).rgba, usual);
  // The new position affects only the way to the target; the target layout itself is drawn as
  // before.
  EXPECT_EQ(DrawTransition(kTarget, {}).rgba, end);
}

TEST_F(WindowTest, PicturesInSeparateColourPlanesAreShownCorrectly) {
  // The brightness plane has one value for each of the 8 x 8 pixels, and the two colour planes
  // have 4 x 4 values each, one for 2 x 2 pixels.
  const std::vector<uint8_t> red(64, 81), u(16, 90), v(16, 240);
  window_.LoadTexture({.width = 8, .height = 8, .planes = {red.data(), u.data(), v.data()}});
  EXPECT_EQ(ColoursAlongRow(Draw(), 0, 600, 300, 3), "rrr");
  int width, height;
  // Such a picture has no single texture to hand out, so the result is 0, but the size is still
  // reported.
  EXPECT_EQ(window_.GetTexture(&width, &height), 0u);
  EXPECT_EQ(width, 8);
  ShowPicture(window_, test_support::CompassPicture(256, 256));
  EXPECT_EQ(ColoursAlongRow(Draw(), 150, 450, 150, 2), "rg");
}

TEST_F(WindowTest, RemovingAPictureFreesItsTexture) {
  const std::vector<uint8_t> grey(64, 128);
  const gl::PicturePlanes planes{8, 8, {grey.data(), grey.data(), grey.data()}};
  const auto texture = [&] { return window_.CameraPicture().textures[0]; };
  const unsigned compass = texture();
  Draw();
  EXPECT_TRUE(glIsTexture(compass));
  window_.LoadTexture(planes);
  Draw();
  EXPECT_FALSE(glIsTexture(compass));

  // The next picture may arrive before the window is drawn again.
  std::thread([&] { window_.ClearPicture(); }).join();
  window_.LoadTexture(planes);
  const unsigned loaded = texture();
  Draw();
  EXPECT_TRUE(glIsTexture(loaded));
  std::thread([&] { window_.ClearPicture(); }).join();
  Draw();
  EXPECT_FALSE(glIsTexture(loaded));
}

TEST_F(WindowTest, TextsOverThePictureCanBeShownAndHidden) {
  Picture white(8, 8);
  white.Fill(0, 0, 8, 8, {255, 255, 255});
  const unsigned text = CreateTexture(white);
  const auto listVisibleTexts = [&] {
    const Picture view = Draw();
    std::string texts;
    // Each text is recognised by one white pixel at its place. The test picture isn't white there,
    // as the first, empty result confirms.
    if (ColourLetter(view.At(100, 15)) == 'W') texts += "strip ";
    if (ColourLetter(view.At(580, 75)) == 'W') texts += "mark ";
    if (ColourLetter(view.At(100, 545)) == 'W') texts += "info ";
    return texts;
  };
  EXPECT_EQ(listVisibleTexts(), "");
  window_.SetOSDTexture(text);
  window_.LoadRecordStatuTexture(text);
  window_.PutInfo(text);
  // The strip and the information appear as soon as they have a texture, but the mark waits for
  // ShowRecordStatu(true).
  EXPECT_EQ(listVisibleTexts(), "strip info ");
  window_.ShowRecordStatu(true);
  window_.ShowOSD(false);
  EXPECT_EQ(listVisibleTexts(), "mark info ");
  ShowPicture(window_, test_support::CompassPicture(256, 256));
  EXPECT_EQ(listVisibleTexts(), "mark ") << "the information ends with the next picture";
  glDeleteTextures(1, &text);
}

TEST_F(WindowTest, ACameraWithTwoLensesShowsThePicturesOfBoth) {
  ParametricManagerV2 twoLenses;
  Picture picture(512, 256);
  picture.Fill(0, 0, 256, 256, {255, 0, 0});
  picture.Fill(256, 0, 256, 256, {0, 0, 255});
  twoLenses.LoadTexture(picture.width, picture.height, picture.rgba.data());
  // Lens positions count from the middle of the picture in units of half its height, 128 pixels.
  // So -1 is the centre of the red half, 1 that of the blue half, and 0.9375 is a radius of 120
  // pixels.
  twoLenses.SetFishEyeParameter(-1, 0, 0.9375f, 0, 0, -90, 0);
  twoLenses.SetFishEyeParameter(1, 0, 0.9375f, 0, 0, -90, 1);
  DistortionTable lens{{{0, 0}, {100, 100}}, 100};
  twoLenses.SetDistortion(std::make_shared<DistortionTable>(lens));
  twoLenses.SetDualMode(1);

  Draw();  // drawing this window first must not affect the one with two lenses
  twoLenses.SwitchMode(kTwoViewsAndStrip, false);
  const Picture view = Draw(twoLenses);
  EXPECT_EQ(ColoursAlongRow(view, 0, 600, 200, 2), "br") << "front and back";
  EXPECT_EQ(ColoursAlongRow(view, 0, 600, 500, 4), "brrb") << "all round";

  window_.SwitchMode(kTwoViewsAndStrip, false);
  EXPECT_EQ(ColoursAlongRow(Draw(), 0, 600, 500, 4), "rgyb");
}

TEST_F(WindowTest, TheSelectedViewIsMarkedAndOutlinedOnTheOverview) {
  const auto isMarked = [](const Picture& view, int x, int y) { return view.At(x, y).red > 200; };
  // Without a picture, the red pixels can only come from the marking.
  window_.ClearPicture();
  window_.SwitchMode(kHemisphere, false);
  EXPECT_FALSE(isMarked(Draw(), 0, 300));
  window_.SetSelected(true);
  EXPECT_TRUE(isMarked(Draw(), 0, 300));

  window_.SwitchMode(kFourViews, false);
  window_.DoTapOrMouseDown(400, 100);
  Picture view = Draw();
  EXPECT_FALSE(isMarked(view, 0, 150));
  EXPECT_TRUE(isMarked(view, 300, 150));
  EXPECT_TRUE(isMarked(view, 599, 150));

  // The red outline on the overview must follow the rotation of the small view.
  const auto getOutlineX = [&](const Picture& overview) {
    int x = 0, count = 0;
    for (int i = 0; i < 400 * 400; ++i) {
      if (!isMarked(overview, i % 400, i / 400)) continue;
      x += i % 400;
      ++count;
    }
    return count ? x / count : -1;
  };
  window_.SwitchMode(kFiveViewsAndOverview, false);
  window_.DoTapOrMouseDown(300, 190);
  EXPECT_GT(getOutlineX(Draw()), 240);
  window_.DoTapOrMouseDown(100, 190);
  EXPECT_LT(getOutlineX(Draw()), 160);
  window_.SetSelected(false);
  EXPECT_EQ(getOutlineX(Draw()), -1);
}

TEST_F(WindowTest, TheLoadingRingRotatesUntilLoadingEnds) {
  window_.ClearPicture();
  const auto isLit = [](const Picture& view) {
    // The bytes include alpha, which is 255 on the cleared background. Leaving out 255 as well as
    // dark values means that only the ring's intermediate shades count.
    return std::ranges::any_of(view.rgba, [](uint8_t value) { return value > 100 && value < 255; });
  };
  EXPECT_FALSE(isLit(Draw()));
  window_.ConnectVideoLoading();
  const Picture first = Draw();
  EXPECT_TRUE(isLit(first));
  EXPECT_TRUE(WaitUntil([&] { return Draw().rgba != first.rgba; }));
  window_.CloseVideoLoading();
  EXPECT_FALSE(isLit(Draw()));
}

TEST_F(WindowTest, CalibrationCirclesCanBeDraggedAndResized) {
  window_.ClearPicture();
  window_.EnableFactoryMode(2);
  window_.DoTapOrMouseDown(500, 300);
  window_.DoTapOrMouseMove(440, 330, 0);
  window_.DoTapOrMouseUp(440, 330, 0);
  for (int i = 0; i < 50; ++i) window_.DoTapOrMouseWheel(-1, 440, 330);
  const auto circle = window_.Get_FM_CircleOptions(1);
  ASSERT_TRUE(circle);
  // The pointer moved by -60 and +30 pixels. In units of 300 pixels, with y upwards, the circle
  // goes from 1, 0 to 0.8, -0.1, while the other circle keeps its position.
  EXPECT_NEAR(circle->x, 0.8f, 1e-5);
  EXPECT_NEAR(circle->y, -0.1f, 1e-5);
  EXPECT_NEAR(circle->radius, 0.5f, 1e-5);
  EXPECT_EQ(window_.Get_FM_CircleOptions(0)->x, -1);
  EXPECT_FALSE(window_.Get_FM_CircleOptions(2));

  // The lowest point of the drawn circle must match the circle's position and radius.
  const Picture view = Draw();
  int lowest = 0;
  // Column 540 is 300 + 0.8 * 300 and passes through the circle's centre. The last red row is
  // expected at the centre's row, 330, plus the radius of 0.5 * 300 = 150.
  for (int y = 0; y < kSize; ++y) {
    if (view.At(540, y).red > 200) lowest = y;
  }
  EXPECT_NEAR(lowest, 300 + 30 + 150, 4);
}

TEST(WindowContextTest, AWindowLosesOnlyItsTexturesWithTheGlContext) {
  const Picture picture = test_support::CompassPicture(256, 256);
  // The window is created before the contexts and outlives them, so its layout, lens and rotation
  // must survive while textures are loaded again for each context.
  ParametricManagerV2 window;
  window.SetWindowWidthHeight(kSize, kSize);
  window.SetFishEyeParameter(128, 128, 120, 0, 0, 0, 0);
  window.SwitchMode(kFiveViewsAndOverview, false);
  window.DoTapOrMouseDown(300, 150);

  std::vector<uint8_t> views[2];
  for (auto& view : views) {
    const test_support::GlContext context(kSize, kSize);
    // Texture names are valid only in their own context. The window must drop the old ones before
    // it uses GL again, or it could delete or draw an unrelated texture with the same name.
    window.ForgetLostTextures();
    ViewSurfaces surfaces;
    window.LoadTexture(picture.width, picture.height, picture.rgba.data());
    glClear(GL_COLOR_BUFFER_BIT);
    window.Draw(surfaces.ForWindows(), kWholeView);
    view = context.ReadPixels().rgba;
    EXPECT_EQ(glGetError(), unsigned{GL_NO_ERROR});
  }
  EXPECT_EQ(views[0], views[1]);
  const test_support::GlContext context(kSize, kSize);
  // The window is destroyed after this context, so it must not keep names that its destructor
  // would try to delete.
  window.ForgetLostTextures();
}

TEST_F(WindowTest, TheLogoIsShownWhileThereIsNoVideo) {
  // The process number keeps test runs that share the temporary directory apart. The name has no
  // ending, so the image must be recognised by its contents.
  const std::string path = testing::TempDir() + "logo" + std::to_string(getpid());
  Picture logo(64, 32);
  logo.Fill(0, 0, 64, 16, {255, 0, 0});
  logo.Fill(0, 16, 64, 16, {0, 0, 255});
  test_support::SavePng(logo, path);
  const auto image = LoadImageFile(path);
  ASSERT_TRUE(image);
  gl::Texture texture;
  texture.Load(image->width, image->height, GL_RGBA, image->rgba.data());
  window_.SetNoVideoTexture(texture.name());

  EXPECT_EQ(ColoursAlongRow(Draw(), 150, 450, 150, 2), "rg") << "the video hides the logo";
  // Enlarge and move the video. This must not affect the logo.
  window_.SetTransformVector(VectorKind::kScale, {4, 4, 4}, false, 0);
  window_.SetTransformVector(VectorKind::kPosition, {0, 3, 0}, false, 0);
  window_.ClearPicture();
  EXPECT_EQ(ColoursAlongRow(Draw(), 150, 450, 150, 2), "rr");
  EXPECT_EQ(ColoursAlongRow(Draw(), 150, 450, 450, 2), "bb");

  EXPECT_FALSE(LoadImageFile("concat:" + path)) << "not a file name";
  // The temporary stream is closed at the end of this statement, so the text is in the file before
  // it is read.
  std::ofstream(path) << "no picture";
  EXPECT_FALSE(LoadImageFile(path));
  std::filesystem::remove(path);
  EXPECT_FALSE(LoadImageFile(path));
}

TEST_F(WindowTest, OtherThreadsCanChangeAWindowWhileItIsDrawn) {
  std::atomic<bool> stop = false;
  // Changes the window from a second thread, using calls that must work without a GL context.
  // LoadTexture and Draw stay on the test's thread.
  std::thread device([&] {
    while (!stop) {
      window_.SetFishEyeParameter(128, 128, 120, 0, 0, 0, 0);
      window_.ConnectVideoLoading();
      window_.CloseVideoLoading();
      window_.ClearPicture();
      window_.StartAnimation({VectorKind::kRotation, false, 0, {0, 0, 1}, 2});
    }
  });
  for (int i = 0; i < 60; ++i) {
    // Goes through the numbers 0 to 16, switching at once for even i and gradually for odd i.
    // Input follows immediately and can thus arrive in the middle of a change.
    window_.SwitchMode(i % 17, i % 2);
    window_.DoTapOrMouseDown(i * 10, i * 10);
    window_.DoTapOrMouseMove(300, 300, i % 3);
    window_.DoTapOrMouseUp(300, 300, i % 3);
    Draw();
  }
  stop = true;
  device.join();
}
