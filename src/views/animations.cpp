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

// Returns how much the animated value changes in one full rotation, after which the view looks the
// same again. Returns 0 if the animation doesn't rotate anything.
float WholeTurn(const KEAnimation& animation, const WindowState& window) {
  if (animation.kind == Moved::kRotation) return 360;
  const bool turnsPicture = animation.kind == Moved::kPosition && animation.set;
  if (!turnsPicture) return 0;
  return window.TwoLenses() ? 1 : 2 * std::numbers::pi_v<float>;
}

// Takes full rotations off the value. Otherwise, after days of rotation, the value would be so
// large that adding a small step no longer changes a float.
void DropWholeTurns(Vector3<float>& value, float turn) {
  constexpr float kKept = 100;
  if (turn == 0) return;
  for (float* part : {&value.x, &value.y, &value.z}) *part = std::fmod(*part, kKept * turn);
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

void Animations::Clear(Moved kind, bool set, int subView) {
  running_.remove_if([=](const Running& running) {
    const KEAnimation& each = running.animation;
    return each.kind == kind && each.set == set && each.subView == subView;
  });
}

void Animations::StretchPositions(float factor) {
  for (Running& running : running_) {
    if (running.animation.kind != Moved::kPosition || running.animation.set) continue;
    for (Vector3<float>* each : {&running.start, &running.current, &running.animation.end}) {
      each->x *= factor;
    }
  }
}

void Animations::Running::Move() {
  const Vector3<float> way = animation.end - start;
  const int before = ticks++;
  if (Ended()) {
    current = animation.end;
  } else if (animation.ease && animation.steps > 0) {
    const double quarterTurns = static_cast<double>(before) / animation.steps;
    current = start + Scaled(way, std::sin(std::numbers::pi / 2 * quarterTurns));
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
    if (animation.continuous) DropWholeTurns(running->current, WholeTurn(animation, window));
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
