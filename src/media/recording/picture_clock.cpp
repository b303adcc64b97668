#include "media/recording/picture_clock.h"

#include <algorithm>

namespace media {

PictureClock::Times PictureClock::Next(uint64_t deviceMs, int64_t soundMs) {
  const int64_t deviceStep = hasBegun_ ? static_cast<int64_t>(deviceMs - newestByDevice_) : 0;
  const int64_t step = Step(deviceStep, soundMs);
  const int64_t shown = hasBegun_ ? newest_ + step : 0;
  const int64_t decoded = DecodingTime(shown, step);
  hasBegun_ = true;
  if (step > 0) {
    newest_ = shown;
    newestByDevice_ = deviceMs;
    deviceStep_ = deviceStep;
  }
  return {.shown = shown, .decoded = decoded, .step = step, .isByDevice = step == deviceStep};
}

// Returns the distance from the newest picture to the next one. This is the device's own step if
// that is plausible, otherwise the step of 15 pictures per second.
int64_t PictureClock::Step(int64_t deviceStep, int64_t soundMs) const {
  constexpr int64_t kUsualStep = 66;
  constexpr int64_t kJump = 500;
  constexpr int64_t kSlowest = 10'000;
  const bool hasBFrames = picturesAhead_ > 0;
  // With B frames, the device's clock advances in larger steps, because B frames lie between the
  // others.
  const int64_t jump = hasBFrames ? 4 * kJump : kJump;
  const bool isBetween = deviceStep < 0 && deviceStep > -std::clamp(deviceStep_, kJump, jump);
  if (hasBFrames && isBetween) return deviceStep;
  if (deviceStep <= 0) return kUsualStep;
  const bool isSlowStream = deviceStep < kSlowest && deviceStep / 2 < deviceStep_;
  const bool soundWentOn = deviceStep < 2 * soundMs;
  return deviceStep < jump || isSlowStream || soundWentOn ? deviceStep : kUsualStep;
}

// Returns when to decode the next picture. Pictures are stored in the order in which they are
// decoded, so these times must increase. With B frames, the times at which the pictures are shown
// don't. Therefore each picture is decoded at the earliest show time that no picture before it has
// used. The first pictures are decoded before the beginning of the file.
int64_t PictureClock::DecodingTime(int64_t shown, int64_t step) {
  const int64_t before = hasTimeBefore_ ? step : 0;
  if (!hasBegun_)
    for (int i = 1; i <= picturesAhead_; ++i) decodingTimes_.insert(shown - i * before);
  decodingTimes_.insert(shown);
  return decodingTimes_.extract(decodingTimes_.begin()).value();
}

}  // namespace media
