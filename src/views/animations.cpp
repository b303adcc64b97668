#include "views/animations.h"

#include <atomic>
#include <cmath>
#include <numbers>
#include <utility>

namespace {

std::atomic<long> nextHandle{1};  // shared by all windows, so that every handle is unique

Vector3<float> Scaled(Vector3<float> v, float factor) {
  return {v.x * factor, v.y * factor, v.z * factor};
}

// Returns by how much the animated value changes during a full rotation, or 0 if the animation
// doesn't rotate anything.
float FullRotation(const KEAnimation& animation, const WindowState& window) {
  if (animation.kind == VectorKind::kRotation) return 360;
  const bool turnsPicture = animation.kind == VectorKind::kPosition && animation.set;
  if (!turnsPicture) return 0;
  return window.HasTwoLenses() ? 1 : 2 * std::numbers::pi_v<float>;
}

// Subtracts full rotations from a value that has become large. Otherwise, after days of rotation,
// the float would be so large that adding a small step no longer changes it.
void RemoveFullRotations(Vector3<float>& value, float fullRotation) {
  constexpr float kMaxRotations = 100;
  if (fullRotation == 0) return;
  for (float* part : {&value.x, &value.y, &value.z})
    *part = std::fmod(*part, kMaxRotations * fullRotation);
}

}  // namespace

long Animations::StartAnimation(KEAnimation animation, const WindowState& window) {
  if (window.IsChangingLayout()) return 0;
  const Vector3<float> start =
      window.GetTransformVector(animation.kind, animation.set, animation.subView);
  const long handle = nextHandle++;
  running_.push_front({handle, std::move(animation), start, start});
  return handle;
}

void Animations::StopAnimation(long handle) {
  running_.remove_if([=](const Running& running) { return running.handle == handle; });
}

void Animations::StopAnimationsOfSubView(int subView) {
  running_.remove_if([=](const Running& running) { return running.animation.subView == subView; });
}

void Animations::StopAnimationsOfVector(VectorKind kind, int subView) {
  running_.remove_if([=](const Running& running) {
    const KEAnimation& each = running.animation;
    return each.kind == kind && !each.set && each.subView == subView;
  });
}

void Animations::ScaleHorizontalPositions(float factor) {
  for (Running& running : running_) {
    if (running.animation.kind != VectorKind::kPosition || running.animation.set) continue;
    for (Vector3<float>* each : {&running.start, &running.current, &running.animation.end}) {
      each->x *= factor;
    }
  }
}

void Animations::Running::AdvanceOneTick() {
  const Vector3<float> distance = animation.end - start;
  const int previousTicks = ticks++;
  if (HasEnded()) {
    current = animation.end;
  } else if (animation.ease && animation.steps > 0) {
    const double quarterTurns = static_cast<double>(previousTicks) / animation.steps;
    current = start + Scaled(distance, std::sin(std::numbers::pi / 2 * quarterTurns));
  } else {
    current =
        current + (animation.continuous ? animation.end : Scaled(distance, 1.0f / animation.steps));
  }
}

std::vector<std::function<void()>> Animations::AdvanceOneTick(WindowState& window) {
  std::vector<std::function<void()>> ended;
  for (auto running = running_.begin(); running != running_.end();) {
    running->AdvanceOneTick();
    KEAnimation& animation = running->animation;
    if (animation.continuous)
      RemoveFullRotations(running->current, FullRotation(animation, window));
    window.SetTransformVector(animation.kind, running->current, animation.set, animation.subView);

    if (running->HasEnded()) {
      if (animation.onEnd) ended.push_back(std::move(animation.onEnd));
      running = running_.erase(running);
    } else {
      ++running;
    }
  }
  return ended;
}
