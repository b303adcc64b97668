/*
 * Checks where animations move a view, tick by tick. Each test starts animations on one
 * WindowState, and RunTicks advances them and records the position. AdvanceOneTick only returns
 * the callbacks of a tick; its caller has to run them. Besides the normal kinds of movement, the
 * tests cover values so large that floats lose small steps, two animations of one vector, and an
 * unknown kind.
 */
#include "views/animations.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

class AnimationsTest : public testing::Test {
 protected:
  // Runs the animations for some ticks. Returns the view's horizontal position after each tick.
  std::vector<float> RunTicks(int ticks) {
    std::vector<float> values;
    for (int i = 0; i < ticks; ++i) {
      for (const auto& callback : animations_.AdvanceOneTick(window_)) callback();
      values.push_back(window_.GetTransformVector(VectorKind::kPosition, false, 0).x);
    }
    return values;
  }

  WindowState window_;
  Animations animations_;
};

}  // namespace

TEST_F(AnimationsTest, EveryKindOfAnimationMovesAsExpected) {
  struct Case {
    const char* name;
    int steps;
    bool continuous, ease;
    std::vector<float> expectedPositions;  // after each step; the animation starts at position 1
  };
  // From 1 to 11 in 4 even steps is 2.5 a tick: 3.5, 6, 8.5, 11. The extra tick shows that the
  // view then stays. The swinging case follows 1 + 10 * sin(n * 30 degrees), with n from 0: it
  // peaks at 11 for n = 3 and is at -4 for n = 7.
  const Case cases[] = {
      {"even", 4, false, false, {3.5f, 6, 8.5f, 11, 11}},
      {"eased", 3, false, true, {1, 6, 11, 11}},
      {"at once", 0, false, false, {11, 11}},
      {"for ever", 1, true, false, {11, 21, 31}},
      {"swinging", 3, true, true, {1, 6, 9.660254f, 11, 9.660254f, 6, 1, -4}},
  };
  for (const Case& testCase : cases) {
    window_.SetTransformVector(VectorKind::kPosition, {1, 0, 0}, false, 0);
    // An endless even animation takes its vector as the change for each tick, the others as a
    // position to reach.
    const float end = testCase.continuous && !testCase.ease ? 10 : 11;
    animations_.StartAnimation({VectorKind::kPosition,
                                false,
                                0,
                                {end, 0, 0},
                                testCase.steps,
                                testCase.continuous,
                                testCase.ease},
                               window_);
    const auto positions = RunTicks(testCase.expectedPositions.size());
    for (size_t i = 0; i < positions.size(); ++i) {
      EXPECT_NEAR(positions[i], testCase.expectedPositions[i], 1e-4)
          << testCase.name << ", tick " << i + 1;
    }
    EXPECT_EQ(animations_.IsEmpty(), !testCase.continuous) << testCase.name;
    // Continuous animations don't end by themselves and would move the view in the next case.
    animations_.StopAllAnimations();
  }
}

TEST_F(AnimationsTest, AViewThatHasRotatedForDaysKeepsRotating) {
  const struct {
    VectorKind kind;
    bool set;
    int dualMode;
    float step, fullTurn;
  } kRotations[] = {
      {VectorKind::kRotation, false, 0, 0.05f, 360},
      {VectorKind::kPosition, true, 0, 0.003f, 6.2831853f},
      {VectorKind::kPosition, true, 1, 0.003f, 1},
  };
  for (const auto& rotation : kRotations) {
    // At this size neighbouring floats are 0.125 apart, so adding 0.05 or 0.003 would round back
    // to the same value.
    constexpr float kBefore = 2'000'000;
    window_.dualMode = rotation.dualMode;
    window_.SetTransformVector(rotation.kind, {kBefore, 0, 0}, rotation.set, 0);
    animations_.StartAnimation({rotation.kind, rotation.set, 0, {rotation.step, 0, 0}, 1, true},
                               window_);
    RunTicks(100);
    const double distance =
        window_.GetTransformVector(rotation.kind, rotation.set, 0).x - double{kBefore};
    // remainder drops whole turns, so the view may be set back by any number of them.
    EXPECT_NEAR(std::remainder(distance - 100 * rotation.step, rotation.fullTurn), 0,
                0.04 * rotation.fullTurn);
    animations_.StopAllAnimations();
  }
}

TEST_F(AnimationsTest, TheOlderOfTwoAnimationsOfOneVectorWins) {
  animations_.StartAnimation({VectorKind::kPosition, false, 0, {1, 0, 0}, 1, true}, window_);
  animations_.StartAnimation({VectorKind::kPosition, false, 0, {5, 0, 0}, 1, true}, window_);
  // The sum of both would give 6 and 12, the newer one alone 5 and 10.
  EXPECT_EQ(RunTicks(2), (std::vector<float>{1, 2}));
}

TEST_F(AnimationsTest, AnAnimationOfAnUnknownKindMovesNothingButStillEnds) {
  const WindowState before = window_;
  int onEndCalls = 0;
  KEAnimation animation{static_cast<VectorKind>(3), false, 0, {5, 5, 5}, 2};
  animation.onEnd = [&] { ++onEndCalls; };
  animations_.StartAnimation(animation, window_);
  // One tick more than the animation's 2 steps, to show that onEnd isn't called again.
  RunTicks(3);
  EXPECT_EQ(onEndCalls, 1);
  for (const VectorKind kind : {VectorKind::kPosition, VectorKind::kScale, VectorKind::kRotation}) {
    EXPECT_EQ(window_.GetTransformVector(kind, false, 0),
              before.GetTransformVector(kind, false, 0));
  }
}
