#include "views/animations.h"

#include <atomic>
#include <cmath>
#include <numbers>
#include <utility>

namespace {

std::atomic<long> nextHandle{1};  // also windows never share one

Vector3<float> Scaled(Vector3<float> v, float factor) {
  return {v.x * factor, v.y * factor, v.z * factor};
}

}  // namespace

Vector3<float>& MovedVector(SubViewPlace& place, Moved kind, bool set) {
  Transform& transform = place[set];
  switch (kind) {
    case Moved::kPosition:
      return transform.position;
    case Moved::kScale:
      return transform.scale;
    default:
      return transform.rotation;
  }
}

Vector3<float> MovedVector(const SubViewPlace& place, Moved kind, bool set) {
  SubViewPlace copy = place;
  return MovedVector(copy, kind, set);
}

long Animations::Start(KEAnimation animation, const WindowState& window) {
  const SubViewPlace* place = window.Place(animation.subView);
  const Vector3<float> start =
      place ? MovedVector(*place, animation.kind, animation.set) : Vector3<float>{};
  const long handle = nextHandle++;
  running_.push_back({handle, std::move(animation), start, start});
  return handle;
}

void Animations::Stop(long handle) {
  running_.remove_if([=](const Running& running) { return running.handle == handle; });
}

void Animations::Clear(int subView) {
  running_.remove_if([=](const Running& running) { return running.animation.subView == subView; });
}

std::vector<std::function<void()>> Animations::Tick(WindowState& window) {
  std::vector<std::function<void()>> ended;
  for (auto running = running_.begin(); running != running_.end();) {
    KEAnimation& animation = running->animation;
    const bool finished = !animation.continuous && running->ticks + 1 >= animation.steps;
    if (finished) {
      running->current = animation.end;
    } else if (animation.continuous) {
      running->current = running->current + animation.end;
    } else {
      const float part =
          animation.ease
              ? std::sin(std::numbers::pi_v<float> / 2 * running->ticks / animation.steps)
              : (running->ticks + 1.0f) / animation.steps;
      running->current = running->start + Scaled(animation.end - running->start, part);
    }
    ++running->ticks;

    if (SubViewPlace* place = window.Place(animation.subView)) {
      MovedVector(*place, animation.kind, animation.set) = running->current;
    }
    if (finished) {
      if (animation.onEnd) ended.push_back(std::move(animation.onEnd));
      running = running_.erase(running);
    } else {
      ++running;
    }
  }
  return ended;
}
