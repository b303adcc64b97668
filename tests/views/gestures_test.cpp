// Tests what the mouse does to the views of a window. Uses neither a real window nor OpenGL.
#include "views/gestures.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

namespace {

// Feeds mouse events straight into a Gestures object and checks what they do to the positions,
// scales and rotations that a WindowState holds. A GestureTester bundles the window, the running
// animations and the gestures. Most tests build a fresh one per case, send presses, drags or wheel
// steps, and read the transforms back. Animations advance only inside Release, so a test can check
// the state right after a drag and again once all movement has ended. Coordinates are pixels in a
// square window, with y counted from the top.
constexpr int kSize = 600;

struct GestureTester {
  GestureTester(int layout, int lenses, float viewAngle = 60) {
    window.width = window.height = kSize;
    // Turns the number of lenses into the mode: 1 lens gives 0, 2 lenses give 1.
    window.dualMode = lenses - 1;
    window.SetViewAngle(viewAngle);
    window.SwitchLayout(layout, false);
  }

  // Leaves the button pressed, so that tests can look at the result of the drag before any
  // animation starts. The whole distance arrives as one event. Call Release with the end point,
  // not the starting point, to finish the gesture.
  void Drag(int x, int y, int dx, int dy) {
    gestures.OnPointerPress(x, y);
    gestures.OnPointerDrag(x + dx, y + dy, 0);
  }
  // Releases the mouse button and runs the animations until all of them have ended.
  void Release(int x, int y) {
    // The release may start animations, so it has to come before the loop. The loop ends only when
    // the last animation does; an animation without an end would hang the test.
    gestures.OnPointerRelease(x, y, 0);
    while (!animations.IsEmpty()) animations.AdvanceOneTick(window);
  }
  // The sub-view must exist in the current layout, because the result is dereferenced unchecked.
  // Element 0 of the transforms belongs to the view and element 1 to the picture shown in it.
  // Tests that need an earlier state keep a copy instead of this reference.
  const SubViewTransforms& GetTransforms(int subView = 0) const {
    return *window.TransformsOf(subView);
  }

  WindowState window;
  Animations animations;
  CalibrationCircles circles;
  // Must stay the last member: members are initialized in the order of their declaration, and this
  // one is given the three above.
  Gestures gestures{window, animations, circles};
};

std::string CaseName(int layout, int lenses) {
  return "layout " + std::to_string(layout) + ", lenses: " + std::to_string(lenses);
}

// Compares exactly, without a tolerance, so even the slightest movement counts as a change.
bool AreEqual(const SubViewTransforms& first, const SubViewTransforms& second) {
  return std::ranges::equal(first, second, [](const Transform& a, const Transform& b) {
    return a.position == b.position && a.scale == b.scale && a.rotation == b.rotation;
  });
}

}  // namespace

// Turns the wheel and then drags over each sub-view of each layout. The entry for that sub-view
// lists the indexes of the sub-views that must move.
TEST(GesturesTest, TheMouseMovesTheRightSubViewsInEveryLayout) {
  // Each list needs one string per sub-view of its layout, since it is indexed by the sub-view
  // under the mouse. For example, "01" in both places for kTwoViews means that a drag over either
  // view moves both, while an empty string means that nothing moves.
  const struct {
    int layout;
    std::vector<std::string> wheel, drag;
  } kExpected[] = {
      {kPlainPicture, {"0"}, {"0"}},
      {kHemisphere, {"0"}, {"0"}},
      {kCylinder, {""}, {"0"}},
      {kExpanded, {""}, {""}},
      {kTwoStrips, {"", ""}, {"0", "1"}},
      {kFourViews, {"0", "1", "2", "3"}, {"0", "1", "2", "3"}},
      {kTwoViews, {"", ""}, {"01", "01"}},
      // A drag on an overview turns the selected view, here the first one.
      {kTwoViewsAndStrip, {"0", "1", ""}, {"0", "1", "0"}},
      {kFiveViewsAndOverview, {"0", "1", "2", "3", "4", ""}, {"0", "1", "2", "3", "4", "0"}},
      {kTiltedHemisphere, {"0"}, {"0"}},
      {kTwoViewsStripAndOverview, {"0", "1", "2", ""}, {"0", "1", "2", "0"}},
      {kPanorama, {"0"}, {"0"}},
      {kSphere, {"0"}, {"0"}},
      {kCone, {""}, {"0"}},
  };
  for (int id = 0; id <= kLastLayoutId; ++id) {
    const ViewLayout* layout = FindLayout(id);
    // The ids may have gaps.
    if (!layout) continue;
    const auto expected =
        std::ranges::find(kExpected, id, [](const auto& entry) { return entry.layout; });
    // A layout that is added without an entry in the table fails here. The assertion also ends the
    // test before the missing entry would be dereferenced.
    ASSERT_NE(expected, std::end(kExpected)) << "What does the mouse do in layout " << id << "?";
    for (int pressed = 0; pressed < std::ssize(layout->views); ++pressed) {
      // A new window for each sub-view keeps earlier gestures out of the result.
      GestureTester tester(id, 1);
      std::vector<SubViewTransforms> before;
      // Compares the sub-views with the snapshot from the previous call and then replaces that
      // snapshot. Each call therefore reports only what has moved since the last one. The first
      // call has no snapshot, which the size check detects, and returns an empty string.
      const auto findMovedSubViews = [&] {
        std::string subViews;
        for (int i = 0; i < std::ssize(layout->views); ++i) {
          const SubViewTransforms& now = tester.GetTransforms(i);
          if (before.size() == layout->views.size() && !AreEqual(before[i], now)) {
            subViews += std::to_string(i);
          }
        }
        before.clear();
        for (int i = 0; i < std::ssize(layout->views); ++i)
          before.push_back(tester.GetTransforms(i));
        return subViews;
      };
      // Use a point near the upper left corner of the sub-view, or of the window if the sub-view
      // begins outside it.
      const TwelfthRect& rect = layout->views[pressed].rect;
      const int x = std::max(rect.x, 0) * kSize / 12 + 40;
      // Layout rectangles are measured in twelfths of the window, with y counted from the bottom,
      // so y must be flipped. A rectangle with y 0 and height 4 begins at (12 - 0 - 4) * 50 = 400
      // pixels from the top, which puts the point at 440.
      const int y = (12 - rect.y - rect.height) * kSize / 12 + 40;
      // Only records the initial state; the result is empty.
      findMovedSubViews();
      for (int i = 0; i < 5; ++i) tester.gestures.OnWheel(1, x, y);
      EXPECT_EQ(findMovedSubViews(), expected->wheel[pressed])
          << "wheel: " << id << ", " << pressed;
      tester.Drag(x, y, 30, 30);
      EXPECT_EQ(findMovedSubViews(), expected->drag[pressed]) << "drag: " << id << ", " << pressed;
    }
  }
}

// With one lens, a click on the overview turns the selected view. In one of the layouts, it can
// only turn the first view. With two lenses, it turns nothing.
TEST(GesturesTest, AClickOnAnOverviewTurnsOnlyViewsThatItMayTurn) {
  // The point x, y lies on the overview. The string lists the selected views that a click there
  // turns when the camera has one lens.
  const struct {
    int layout, x, y;
    std::string turned;
  } kOverviews[] = {{kTwoViewsAndStrip, 200, 500, "01"},
                    {kFiveViewsAndOverview, 250, 150, "01234"},
                    {kTwoViewsStripAndOverview, 250, 150, "0"}};
  for (const auto& [layout, x, y, turned] : kOverviews) {
    for (const int lenses : {1, 2}) {
      std::string moved;
      for (int selected = 0; selected < FindLayout(layout)->rotatableCount; ++selected) {
        GestureTester tester(layout, lenses);
        tester.window.SelectSubView(selected);
        // This must be a copy, taken after the selection and before the press, so that only the
        // effect of the press is measured.
        const SubViewTransforms before = tester.GetTransforms(selected);
        tester.gestures.OnPointerPress(x, y);
        if (!AreEqual(tester.GetTransforms(selected), before)) moved += std::to_string(selected);
      }
      EXPECT_EQ(moved, lenses == 1 ? turned : "") << CaseName(layout, lenses);
    }
  }
}

TEST(GesturesTest, AClickOnAPanoramaTiltsAViewNoFurtherThanADrag) {
  GestureTester tester(kTwoViewsAndStrip, 1);
  // Going by the values in steering_test.cpp, this height in the strip stands for a tilt of about
  // 99 degrees. The expected 60 is therefore the limit for a view angle of 60 degrees, not the
  // position of the click.
  tester.gestures.OnPointerPress(300, 402);  // the upper edge of the panorama
  EXPECT_EQ(tester.GetTransforms()[0].rotation.x, 60);
}

TEST(GesturesTest, TheWheelMovesAViewCloserAndThenEnlargesIt) {
  // Zooming in first raises z up to its limit and then the scale; zooming out goes back in reverse
  // order. With one lens, a hemisphere gains 0.05 in z per step and reaches 3 after 60 steps, then
  // gains 0.02 in scale up to 3. Steps beyond a limit are not saved up: after 300 steps in, 120
  // steps out use 100 to bring the scale back to 1 and 20 to lower z from 3 to 2.
  const struct {
    int layout, lenses;
    int in, out;  // number of wheel steps that zoom in, then out
    float scale, z, pitch;
    float viewAngle = 60;
  } kTurns[] = {
      {kPlainPicture, 1, 5, 0, 1.5f, 0, 0},
      {kPlainPicture, 1, 100, 0, 8, 0, 0},
      {kPlainPicture, 1, 5, 9, 1, 0, 0},
      {kHemisphere, 1, 10, 0, 1, 0.5f, 0},
      {kHemisphere, 2, 100, 0, 1.8f, 3, 0},
      {kHemisphere, 1, 300, 0, 3, 3, 0},
      {kHemisphere, 1, 300, 0, 4.5f, 3, 0, 90},
      {kHemisphere, 1, 300, 120, 1, 2, 0},
      {kTiltedHemisphere, 1, 20, 0, 0.85f, 1, 60},
      {kTiltedHemisphere, 1, 100, 0, 1.65f, 3, 60},
      {kTiltedHemisphere, 1, 30, 10, 0.85f, 0.65f, 60},
      {kTiltedHemisphere, 2, 30, 0, 1, 1.5f, -90},
      {kFourViews, 1, 20, 0, 1.4f, 3, 60},
      {kFourViews, 1, 20, 0, 1.6f, 3, 45, 90},
      {kFourViews, 2, 300, 10, 3.8f, 2, 0},
      {kSphere, 1, 50, 0, 1.3f, 0, 0},
      {kSphere, 1, 500, 0, 3, 0, 0},
      {kSphere, 1, 0, 20, 1, -1, 0},
      {kSphere, 1, 0, 100, 1, -2.5f, 0},
      {kSphere, 1, 50, 60, 1, -0.5f, 0},
      {kCylinder, 1, 9, 0, 1, -6, 30},
  };
  for (const auto& turn : kTurns) {
    GestureTester tester(turn.layout, turn.lenses, turn.viewAngle);
    for (int i = 0; i < turn.in; ++i) tester.gestures.OnWheel(1, 100, 500);
    for (int i = 0; i < turn.out; ++i) tester.gestures.OnWheel(-1, 100, 500);
    const Transform& view = tester.GetTransforms()[0];
    const std::string name = CaseName(turn.layout, turn.lenses) +
                             ", steps: " + std::to_string(turn.in) + " in, " +
                             std::to_string(turn.out) + " out";
    // Because of rounding errors, the last step may be missing or be one too many.
    EXPECT_NEAR(view.scale.x, turn.scale, 0.031) << name;
    EXPECT_EQ(view.scale.x, view.scale.y) << name;
    // In the hemisphere, a step changes z by 0.05, so this tolerance accepts one missing or extra
    // step but not two.
    EXPECT_NEAR(view.position.z, turn.z, 0.09) << name;
    EXPECT_NEAR(view.rotation.x, turn.pitch, 0.01) << name;
  }
}

TEST(GesturesTest, ZoomingOutOfAHemisphereReducesItsTiltToZero) {
  GestureTester tester(kHemisphere, 1);
  // Starting at z = 3 leaves room for all the steps below, which lower z by 0.05 each. The
  // argument false selects the transform of the view; true would select that of the picture.
  tester.window.SetTransformVector(VectorKind::kPosition, {0, 0, 3}, false, 0);
  tester.window.SetTransformVector(VectorKind::kRotation, {45, 0, 0}, false, 0);
  for (int i = 0; i < 10; ++i) tester.gestures.OnWheel(-1, 300, 300);
  // Each step takes 3 degrees off the tilt: 45 - 10 * 3 = 15. Five of the next ten steps use up
  // the rest, and the others must leave it at exactly 0 instead of making it negative.
  EXPECT_NEAR(tester.GetTransforms()[0].rotation.x, 15, 0.001);
  for (int i = 0; i < 10; ++i) tester.gestures.OnWheel(-1, 300, 300);
  EXPECT_EQ(tester.GetTransforms()[0].rotation.x, 0);

  // A negative tilt must approach zero from below, so one step gives -20 + 3 = -17.
  tester.window.SetTransformVector(VectorKind::kRotation, {-20, 0, 0}, false, 0);
  tester.gestures.OnWheel(-1, 300, 300);
  EXPECT_EQ(tester.GetTransforms()[0].rotation.x, -17);
}

TEST(GesturesTest, TheWheelKeepsAPanoramaWithinItsSizeLimits) {
  GestureTester tester(kPanorama, 1);
  const auto scale = [&] { return tester.GetTransforms()[0].scale; };
  tester.gestures.OnWheel(1, 300, 300);
  EXPECT_FLOAT_EQ(scale().y, 0.525f);
  for (int i = 0; i < 20; ++i) tester.gestures.OnWheel(1, 300, 300);
  // The limits are compared exactly, because a clamped value has no rounding error. The
  // parentheses keep the macro from taking the commas between the braces as separators of its
  // arguments.
  EXPECT_EQ(scale(), (Vector3<float>{2, 1, 2}));
  for (int i = 0; i < 20; ++i) tester.gestures.OnWheel(-1, 300, 300);
  EXPECT_EQ(scale(), (Vector3<float>{1, 0.5f, 1}));
}

// Each drag goes right and down by a tenth of the window's size, in a single mouse event.
TEST(GesturesTest, ADragRotatesOrMovesTheView) {
  // The expected rotation includes the one at the start. A drag of 60 pixels turns a small view by
  // 9 degrees, so with one lens kTwoViews goes from a tilt of 60 to 69, while with two lenses it
  // starts at 0 and reaches 9. A cylinder keeps its tilt of 30 or -30 when it is dragged down, and
  // its picture turns instead.
  const struct {
    int layout, lenses;
    int subView;
    Vector3<float> rotation;
    float pictureTurn;
  } kDrags[] = {
      {kCylinder, 1, 0, {30, 180, 0}, 0.1f},
      {kCylinder, 2, 0, {-30, 0, 0}, -0.1f},
      {kCone, 1, 0, {30, 180, 0}, 0.1f},
      {kTwoStrips, 1, 0, {}, -0.2f},
      {kTwoStrips, 1, 1, {}, 0},
      {kTwoViews, 1, 0, {69, 0, 9}, 0},
      {kTwoViews, 1, 1, {69, 0, 9}, 0},
      {kTwoViews, 2, 1, {9, 9, 0}, 0},
      {kPanorama, 1, 0, {}, -0.1f},
      {kSphere, 1, 0, {9, 9, 0}, 0},
      {kHemisphere, 2, 0, {9, 9, 0}, 0},
      {kExpanded, 1, 0, {}, 0},
  };
  for (const auto& drag : kDrags) {
    GestureTester tester(drag.layout, drag.lenses);
    // The drag begins in the first sub-view, even where the entry checks the second. The second
    // view of kTwoViews must follow, but the second strip of kTwoStrips must stay where it is.
    tester.Drag(100, 100, kSize / 10, kSize / 10);
    const auto& [view, picture] = tester.GetTransforms(drag.subView);
    const std::string name = CaseName(drag.layout, drag.lenses);
    EXPECT_NEAR(view.rotation.x, drag.rotation.x, 0.001) << name;
    EXPECT_NEAR(view.rotation.y, drag.rotation.y, 0.001) << name;
    EXPECT_NEAR(view.rotation.z, drag.rotation.z, 0.001) << name;
    EXPECT_NEAR(picture.position.x, drag.pictureTurn, 0.001) << name;
  }
}

// If the mouse button is released outside the window, the window isn't notified of the release.
TEST(GesturesTest, APressWithoutAReleaseDoesNotAffectTheNextDrag) {
  GestureTester tester(kFourViews, 1);
  tester.gestures.OnPointerPress(500, 100);
  EXPECT_EQ(tester.gestures.PressedSubView(), 3);
  // Sub-view 3 is still marked as pressed, but the new layout has only one sub-view. The next
  // press must replace the old index, or the drag would move nothing.
  tester.window.SwitchLayout(kHemisphere, false);
  const SubViewTransforms before = tester.GetTransforms();
  tester.Drag(300, 300, 60, 60);
  EXPECT_FALSE(AreEqual(tester.GetTransforms(), before));
}

TEST(GesturesTest, AViewKeepsMovingInTheDirectionOfAFlick) {
  const struct {
    int layout, lenses;
    float Vector3<float>::*angle;  // the angle that changes; null if the picture rotates instead
    int direction;
  } kFlicks[] = {
      {kCylinder, 1, nullptr, 1},
      {kCylinder, 2, nullptr, -1},
      {kTwoStrips, 1, nullptr, -1},
      {kPanorama, 1, nullptr, -1},
      {kTwoViews, 1, &Vector3<float>::z, 1},
      {kTwoViews, 2, &Vector3<float>::y, 1},
      {kSphere, 1, &Vector3<float>::y, 1},
  };
  for (const auto& flick : kFlicks) {
    // Try several times, since a busy machine may turn the flick into a slow drag.
    float distance = 0;
    // A try that ends without any further movement is repeated with a new window, up to ten times.
    // The first movement of any size ends the loop and is judged below.
    for (int tries = 0; tries < 10 && distance == 0; ++tries) {
      GestureTester tester(flick.layout, flick.lenses);
      const auto value = [&] {
        const auto& [view, picture] = tester.GetTransforms();
        return flick.angle ? view.rotation.*flick.angle : picture.position.x;
      };
      tester.gestures.OnPointerPress(100, 100);
      std::this_thread::sleep_for(std::chrono::milliseconds(120));
      tester.gestures.OnPointerDrag(200, 100, 0);
      // Read before the release, so that the distance covers only what the animation adds, not the
      // drag itself.
      const float dragged = value();
      tester.Release(200, 100);
      distance = value() - dragged;
      // Both views turn together, so they must also come to rest at the same rotation.
      if (flick.layout == kTwoViews) {
        EXPECT_EQ(tester.GetTransforms(1)[0].rotation, tester.GetTransforms(0)[0].rotation);
      }
    }
    // Multiplying by the direction makes a movement the right way positive, so one comparison
    // covers both directions. A flick without any movement leaves 0 and fails.
    EXPECT_GT(distance * flick.direction, 0.2f) << CaseName(flick.layout, flick.lenses);
  }
}

TEST(GesturesTest, TheSpinAfterADragCanBeAdjusted) {
  float spins[2];
  for (const int i : {0, 1}) {
    GestureTester tester(kHemisphere, 1);
    // The setting belongs to this Gestures object, so the first round, which has its own, keeps
    // the default.
    if (i == 1) tester.gestures.SetGestureParameter(1, 5.6f);
    tester.gestures.OnPointerPress(100, 100);
    std::this_thread::sleep_for(std::chrono::milliseconds(12));
    tester.gestures.OnPointerDrag(160, 100, 0);
    const float dragged = tester.GetTransforms()[0].rotation.z;
    tester.Release(160, 100);
    spins[i] = tester.GetTransforms()[0].rotation.z - dragged;
  }
  // The view turns on by 2.8 degrees for each pixel of the drag, here 60 * 2.8 = 168. Raising the
  // parameter to 5.6 doubles that to 336.
  EXPECT_NEAR(spins[0], 60 * 2.8f, 0.01f);
  EXPECT_NEAR(spins[1], 2 * spins[0], 0.01f);
}

// Dragging up makes a cylinder flatter. After the release, it becomes either completely round or
// completely flat.
TEST(GesturesTest, ACylinderBecomesFlatOrRoundAfterADrag) {
  // The shape changes evenly over 300 pixels, from diameter 1, tilt 30 and scale 1 to diameter 6,
  // tilt 0 and scale 1.5. After 60 pixels, a fifth of the way, this gives 1 + 5 / 5 = 2, 30 - 6 =
  // 24 and 1 + 0.1 = 1.1. At 400 pixels the values stay at their limits. With two lenses, the tilt
  // starts at -30 instead.
  const struct {
    int lenses, up;
    float diameter, tilt, scale;  // expected before the release
    float endDiameter, endTilt, endScale;
  } kDrags[] = {
      {1, 12, 1, 30, 1, 1, 30, 1},  // too short a drag to change the shape
      {1, 60, 2, 24, 1.1f, 6, 0, 1.5f},
      {2, 60, 2, -24, 1.1f, 6, 0, 1.5f},
      {1, 400, 6, 0, 1.5f, 6, 0, 1.5f},
  };
  for (const auto& drag : kDrags) {
    GestureTester tester(kCylinder, drag.lenses);
    tester.Drag(300, 500, 0, -drag.up);
    const auto check = [&](float diameter, float tilt, float scale) {
      const auto& [view, picture] = tester.GetTransforms();
      EXPECT_NEAR(picture.scale.x, diameter, 0.001) << drag.up;
      EXPECT_NEAR(view.rotation.x, tilt, 0.001) << drag.up;
      EXPECT_NEAR(view.scale.y, scale, 0.001) << drag.up;
    };
    check(drag.diameter, drag.tilt, drag.scale);
    tester.Release(300, 500 - drag.up);
    check(drag.endDiameter, drag.endTilt, drag.endScale);
  }
  for (const int lenses : {1, 2}) {
    GestureTester tester(kCylinder, lenses);
    // Sets a slightly flattened shape directly, without an upward drag. The short sideways drag
    // doesn't flatten it further, so the release must restore diameter 1 and the full tilt, whose
    // sign depends on the number of lenses.
    tester.window.SetTransformVector(VectorKind::kScale, {1.2f, 1, 1}, true, 0);
    tester.Drag(300, 300, 5, 0);
    tester.Release(305, 300);
    EXPECT_EQ(tester.GetTransforms()[1].scale.x, 1);
    EXPECT_EQ(tester.GetTransforms()[0].rotation.x, lenses == 1 ? 30 : -30);
  }
}
