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

long Animations::Start(KEAnimation animation, const WindowState& window) {
  if (window.Morphs()) return 0;
  const Vector3<float> start = window.Vector(animation.kind, animation.set, animation.subView);
  const long handle = nextHandle++;
  running_.push_front({handle, std::move(animation), start, start});
  return handle;
}

void Animations::Stop(long handle) {
  running_.remove_if([=](const Running& running) { return running.handle == handle; });
}

void Animations::Clear(int subView) {
  running_.remove_if([=](const Running& running) { return running.animation.subView == subView; });
}

void Animations::Running::Move() {
  const Vector3<float> way = animation.end - start;
  const int before = ticks++;
  if (Ended()) {
    current = animation.end;
  } else if (animation.ease && animation.steps > 0) {
    const float quarterTurns = static_cast<float>(before) / animation.steps;
    current = start + Scaled(way, std::sin(std::numbers::pi_v<float> / 2 * quarterTurns));
  } else {
    current =
        current + (animation.continuous ? animation.end : Scaled(way, 1.0f / animation.steps));
  }
}

std::vector<std::function<void()>> Animations::Tick(WindowState& window) {
  std::vector<std::function<void()>> ended;
  for (auto running = running_.begin(); running != running_.end();) {
    running->Move();
    KEAnimation& animation = running->animation;
    window.SetVector(animation.kind, running->current, animation.set, animation.subView);

    if (running->Ended()) {
      if (animation.onEnd) ended.push_back(std::move(animation.onEnd));
      running = running_.erase(running);
    } else {
      ++running;
    }
  }
  return ended;
}
