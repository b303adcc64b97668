#include "media/players/player_clock.h"

#include <utility>

using base::Clock;
using base::milliseconds;
using namespace std::chrono_literals;

namespace media {

void PlayerClock::Seek(int seconds) {
  {
    const std::lock_guard lock(mutex_);
    requestedPosition_ = seconds;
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

void PlayerClock::StopPlayback() {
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

std::optional<int> PlayerClock::TakeSeekRequest() {
  const std::lock_guard lock(mutex_);
  if (requestedPosition_) due_ = {};
  return std::exchange(requestedPosition_, std::nullopt);
}

// Returns how long after the previous frame to show this frame. Timestamps in files aren't
// reliable: they can go back, jump, or stay the same for a second or for the complete file.
milliseconds PlayerClock::CalculateFrameDelay(int64_t frameMs, milliseconds defaultStep) {
  const bool goesOn = frameMs_ && *frameMs_ <= frameMs;
  frameMs_ = frameMs;
  const milliseconds step(static_cast<int64_t>(frameMs - playbackMs_));
  if (!goesOn || step > 1s || step < -1s) {
    playbackMs_ = frameMs;
    return defaultStep;
  }
  if (step <= 0ms) {
    playbackMs_ += defaultStep.count();
    return defaultStep;
  }
  playbackMs_ = frameMs;
  return step;
}

bool PlayerClock::WaitUntilFrameIsDue(int64_t frameMs, milliseconds defaultStep) {
  const milliseconds step = CalculateFrameDelay(frameMs, defaultStep);
  const Clock::time_point now = Clock::now();
  // After a long delay, continue at normal speed instead of catching up.
  due_ = due_ < now - 500ms ? now : due_ + step;

  std::unique_lock lock(mutex_);
  while (
      changed_.wait_until(lock, due_, [&] { return stopped_ || requestedPosition_ || paused_; })) {
    changed_.wait(lock, [&] { return stopped_ || requestedPosition_ || !paused_; });
    if (stopped_ || requestedPosition_) return false;
    due_ = Clock::now();
  }
  return true;
}

void PlayerClock::WaitForSeekOrStop() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return stopped_ || requestedPosition_; });
}

}  // namespace media
