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
  bool set = false;  // changes transform set 1 if true, else set 0; see SubViewTransforms
  int subView = 0;
  // The vector's value at the end of the animation. In a continuous animation without "ease", the
  // amount that every tick adds to the vector.
  Vector3<float> end;
  int steps = 0;            // number of ticks until the vector reaches "end"
  bool continuous = false;  // keeps running until it is stopped
  // The vector changes fast at first, then slower. In a continuous animation, it swings back and
  // forth around its first value.
  bool ease = false;

  // Called when the animation has reached its end, but not if the animation is stopped before that.
  // In that case, the function is destroyed while the window's lock is held.
  std::function<void()> onEnd = {};
};

// This class isn't thread-safe: a window only uses its animations while it holds its own lock. An
// animation's handle is a number above 0 that is never used again.
class Animations {
 public:
  // Starts an animation from the vector's current value and returns its handle. Returns 0 and
  // starts nothing while the window is changing its layout.
  long StartAnimation(KEAnimation animation, const WindowState& window);
  void StopAnimation(long handle);
  void StopAll() { running_.clear(); }
  void StopAllOfSubView(int subView);
  void StopAllOfVector(VectorKind kind, bool secondSet, int subView);
  // Multiplies the horizontal positions of the running animations by "factor". Called when the
  // window gets another shape.
  void ScaleHorizontalPositions(float factor);
  bool IsEmpty() const { return running_.empty(); }

  // Moves all animations on by one tick. Returns the "onEnd" functions of those that have ended;
  // the caller must run them without holding a lock.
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
  // The newest animation is first. When two of them change the same vector, the older one is
  // applied last and wins.
  std::list<Running> running_;
};
