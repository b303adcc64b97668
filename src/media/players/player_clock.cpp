#include "media/players/player_clock.h"

#include <utility>

using base::Clock;
using base::milliseconds;
using namespace std::chrono_literals;

namespace media {

void PlayerClock::Seek(int seconds) {
  {
    const std::lock_guard lock(mutex_);
    seek_ = seconds;
    paused_ = false;
  }
  changed_.notify_all();
}

void PlayerClock::SetPause(bool paused) {
  {
    const std::lock_guard lock(mutex_);
    paused_ = paused;
  }
  changed_.notify_all();
}

void PlayerClock::Stop() {
  {
    const std::lock_guard lock(mutex_);
    stopped_ = true;
  }
  changed_.notify_all();
}

bool PlayerClock::IsStopped() const {
  const std::lock_guard lock(mutex_);
  return stopped_;
}

std::optional<int> PlayerClock::TakeSeek() {
  const std::lock_guard lock(mutex_);
  if (seek_) due_ = {};
  return std::exchange(seek_, std::nullopt);
}

// Returns how long after the previous frame to show this frame. Timestamps in files aren't
// reliable: they can go back, jump, or stay the same for a second or for the complete file.
milliseconds PlayerClock::Step(int64_t ms, milliseconds usual) {
  const bool goesOn = frameMs_ && *frameMs_ <= ms;
  frameMs_ = ms;
  const milliseconds step(static_cast<int64_t>(ms - positionMs_));
  if (!goesOn || step > 1s || step < -1s) {
    positionMs_ = ms;
    return usual;
  }
  if (step <= 0ms) {
    positionMs_ += usual.count();
    return usual;
  }
  positionMs_ = ms;
  return step;
}

bool PlayerClock::WaitForFrame(int64_t ms, milliseconds usualStep) {
  const milliseconds step = Step(ms, usualStep);
  const Clock::time_point now = Clock::now();
  // After a long delay, continue at normal speed instead of catching up.
  due_ = due_ < now - 500ms ? now : due_ + step;

  std::unique_lock lock(mutex_);
  while (changed_.wait_until(lock, due_, [&] { return stopped_ || seek_ || paused_; })) {
    changed_.wait(lock, [&] { return stopped_ || seek_ || !paused_; });
    if (stopped_ || seek_) return false;
    due_ = Clock::now();
  }
  return true;
}

void PlayerClock::WaitForOwner() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return stopped_ || seek_; });
}

}  // namespace media
