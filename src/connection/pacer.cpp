#include "connection/pacer.h"

#include <algorithm>

using base::Clock;
using std::chrono::milliseconds;

namespace connection {
namespace {

constexpr milliseconds kMaxStep{500};
constexpr milliseconds kMaxLiveStep{30};
// If a playback is late by less than this, it plays faster until it has caught up. After a longer
// delay, it continues at normal speed.
constexpr milliseconds kMaxCatchUp{200};

}  // namespace

void Pacer::StartStream(Pace pace) {
  pace_ = pace;
  lastPictureMs_.reset();
}

Clock::time_point Pacer::GetShowTime(uint64_t pictureMs, Clock::time_point now) {
  Clock::time_point showTime = now;
  if (lastPictureMs_) {
    milliseconds step{0};
    if (pictureMs > *lastPictureMs_)
      step = milliseconds(std::min<uint64_t>(pictureMs - *lastPictureMs_, kMaxStep.count()));
    if (pace_ == Pace::kLive) {
      showTime = std::max(now, lastShowTime_ + std::min(step / 2, kMaxLiveStep));
    } else {
      showTime = lastShowTime_ + step;
      if (showTime < now - kMaxCatchUp) showTime = now;
    }
  }
  lastPictureMs_ = pictureMs;
  lastShowTime_ = showTime;
  return showTime;
}

}  // namespace connection
