#include "media/players/player_clock.h"

#include <utility>

using base::Clock;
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
  return std::exchange(seek_, std::nullopt);
}

bool PlayerClock::WaitForFrame(int64_t ms) {
  // After a jump in the recording, and after a delay on this side, the clock starts anew.
  const uint64_t before = frameMs_.value_or(ms);
  const std::chrono::milliseconds step(static_cast<int64_t>(ms - before));
  frameMs_ = ms;
  const Clock::time_point now = Clock::now();
  due_ = step < 0s || step > 1s || due_ < now - 500ms ? now : due_ + step;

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
