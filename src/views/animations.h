// The running animations of one window. Each animation changes one vector (the position, scale or
// rotation) of one sub-view, a little at every tick.
#pragma once

#include <functional>
#include <list>
#include <vector>

#include "base/clock.h"
#include "views/window_state.h"

constexpr base::milliseconds kAnimationTick{10};

struct KEAnimation {
  VectorKind kind = VectorKind::kRotation;
  // Each sub-view has two transforms; see SubViewTransforms. If "set" is true, the vector belongs
  // to the second one, otherwise to the first one.
  bool set = false;
  int subView = 0;
  // The vector's value at the end of the animation. In a continuous animation without "ease", this
  // is the amount that is added to the vector at every tick.
  Vector3<float> end;
  int steps = 0;            // number of ticks until the vector reaches "end"
  bool continuous = false;  // keeps running until it is stopped
  // If true, the vector changes fast at first and then more and more slowly. In a continuous
  // animation, the vector swings back and forth around its initial value.
  bool ease = false;

  // Called when the animation has reached its end, but not if it is stopped earlier. Objects that
  // this function captures must not use the window in their destructors, because the window's mutex
  // can be locked at that time.
  std::function<void()> onEnd = {};
};

// Moves the sub-views of one window. Not thread-safe: the window's mutex must be locked during each
// call. An animation's handle is a number above 0 that is never reused.
class Animations {
 public:
  // Starts an animation and returns its handle. The sub-view moves from its current position, scale
  // or rotation. Returns 0 and starts nothing while the window is changing its layout.
  long StartAnimation(KEAnimation animation, const WindowState& window);
  void StopAnimation(long handle);
  void StopAllAnimations() { running_.clear(); }
  void StopAnimationsOfSubView(int subView);
  // Stops the animations that change this vector in the sub-view's first transform.
  void StopAnimationsOfVector(VectorKind kind, int subView);
  // Multiplies the horizontal positions of the running animations by "factor". Must be called when
  // the window's aspect ratio has changed.
  void ScaleHorizontalPositions(float factor);
  bool IsEmpty() const { return running_.empty(); }

  // Advances all animations by one tick. Returns the "onEnd" functions of the animations that have
  // ended. The caller must unlock the window's mutex before it calls them.
  std::vector<std::function<void()>> AdvanceOneTick(WindowState& window);

 private:
  struct Running {
    void AdvanceOneTick();
    bool HasEnded() const { return !animation.continuous && ticks >= animation.steps; }

    long handle;
    KEAnimation animation;
    Vector3<float> start;
    Vector3<float> current;
    int ticks = 0;
  };
  // Sorted from the newest to the oldest animation. If two animations change the same vector, the
  // older one wins, because it is applied last.
  std::list<Running> running_;
};
