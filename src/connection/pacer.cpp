#include "connection/pacer.h"

#include <algorithm>

using base::Clock;
using std::chrono::milliseconds;

namespace connection {
namespace {

constexpr milliseconds kLongestStep{500};
constexpr milliseconds kLongestLiveStep{30};
// If a playback is delayed for longer than this, it isn't sped up to make up for the delay.
constexpr milliseconds kMadeUpFor{200};

}  // namespace

void Pacer::Restart(Pace pace) {
  pace_ = pace;
  lastMs_.reset();
}

Clock::time_point Pacer::Due(uint64_t ms, Clock::time_point now) {
  Clock::time_point due = now;
  if (lastMs_) {
    milliseconds step{0};
    if (ms > *lastMs_) step = milliseconds(std::min<uint64_t>(ms - *lastMs_, kLongestStep.count()));
    if (pace_ == Pace::kLive) {
      due = std::max(now, lastDue_ + std::min(step / 2, kLongestLiveStep));
    } else {
      due = lastDue_ + step;
      if (due < now - kMadeUpFor) due = now;
    }
  }
  lastMs_ = ms;
  lastDue_ = due;
  return due;
}

}  // namespace connection
