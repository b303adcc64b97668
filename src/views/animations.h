// The running animations of one window: each moves one vector of one sub-view, tick by tick.
#pragma once

#include <functional>
#include <list>
#include <vector>

#include "base/clock.h"
#include "views/window_state.h"

constexpr base::milliseconds kAnimationTick{10};

struct KEAnimation {
  Moved kind = Moved::kRotation;
  bool set = false;  // the transform set
  int subView = 0;
  Vector3<float> end;       // or, of an even continuous one, what every tick adds
  int steps = 0;            // ticks until it is there
  bool continuous = false;  // never ends by itself
  bool ease = false;  // fast at first, then slower; a continuous one swings about where it began

  // Called once it has reached its end, not when it is stopped. What it owns goes with the
  // animation, under the window's lock.
  std::function<void()> onEnd = {};
};

// No lock of its own. Handles are numbers never used again, 0 is none.
class Animations {
 public:
  // 0 while the layout changes.
  long Start(KEAnimation animation, const WindowState& window);
  void Stop(long handle);
  void Clear() { running_.clear(); }
  void Clear(int subView);
  void Clear(Moved kind, bool set, int subView);
  void StretchPositions(float factor);  // sideways
  bool Empty() const { return running_.empty(); }

  // Moves everything on by one tick. The result is to be called without a lock.
  std::vector<std::function<void()>> Tick(WindowState& window);

 private:
  struct Running {
    void Move();
    bool Ended() const { return !animation.continuous && ticks >= animation.steps; }

    long handle;
    KEAnimation animation;
    Vector3<float> start;
    Vector3<float> current;
    int ticks = 0;
  };
  std::list<Running> running_;  // newest first: of two that move the same, the older one wins
};
