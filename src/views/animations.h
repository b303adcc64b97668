// The running animations of one window: each moves one vector of one sub-view, tick by tick.
#pragma once

#include <functional>
#include <list>
#include <vector>

#include "base/clock.h"
#include "views/window_state.h"

constexpr base::milliseconds kAnimationTick{10};

enum class Moved { kPosition, kScale, kRotation };  // the page's numbers

struct KEAnimation {
  Moved kind = Moved::kRotation;
  bool set = false;  // the transform set
  int subView = 0;
  Vector3<float> end;                // or, of a continuous one, what every tick adds
  int steps = 0;                     // ticks until it is there
  bool continuous = false;           // never ends by itself
  bool ease = false;                 // fast at first, then slower; else even
  std::function<void()> onEnd = {};  // once it has reached its end; not when it is stopped
};

// No lock of its own. Handles are numbers never used again, 0 is none.
class Animations {
 public:
  long Start(KEAnimation animation, const WindowState& window);
  void Stop(long handle);
  void Clear() { running_.clear(); }
  void Clear(int subView);
  bool Empty() const { return running_.empty(); }

  // Moves everything on by one tick. The result is to be called without a lock.
  std::vector<std::function<void()>> Tick(WindowState& window);

 private:
  struct Running {
    long handle;
    KEAnimation animation;
    Vector3<float> start;
    Vector3<float> current;
    int ticks = 0;
  };
  std::list<Running> running_;
};

// The vector that an animation of that kind moves.
Vector3<float>& MovedVector(SubViewPlace& place, Moved kind, bool set);
Vector3<float> MovedVector(const SubViewPlace& place, Moved kind, bool set);
