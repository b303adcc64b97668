#include "media/recording/picture_clock.h"

#include <algorithm>

namespace media {

PictureClock::PictureTimes PictureClock::ScheduleNextPicture(uint64_t deviceTimestampMs,
                                                             int64_t msOfSoundSinceNewestPicture) {
  const int64_t deviceStep =
      hasPicture_ ? static_cast<int64_t>(deviceTimestampMs - newestDeviceMs_) : 0;
  const int64_t step = ChooseTimeStep(deviceStep, msOfSoundSinceNewestPicture);
  const int64_t shown = hasPicture_ ? newestShowTime_ + step : 0;
  const int64_t decoded = ChooseDecodeTime(shown, step);
  hasPicture_ = true;
  if (step > 0) {
    newestShowTime_ = shown;
    newestDeviceMs_ = deviceTimestampMs;
    previousDeviceStep_ = deviceStep;
  }
  return {.showTime = shown,
          .decodeTime = decoded,
          .step = step,
          .followsDeviceClock = step == deviceStep};
}

// Returns the time from the newest picture to the next one. Usually this is "deviceStep", the time
// that has passed on the device's clock. If "deviceStep" isn't plausible, returns 66 ms, the usual
// time at 15 pictures per second.
int64_t PictureClock::ChooseTimeStep(int64_t deviceStep,
                                     int64_t msOfSoundSinceNewestPicture) const {
  constexpr int64_t kUsualStep = 66;
  constexpr int64_t kJump = 500;
  constexpr int64_t kSlowest = 10'000;
  const bool hasBFrames = reorderDepth_ > 0;
  // With B frames, pictures aren't sent in the order in which they are shown, so their timestamps
  // jump forward and back. Therefore accept larger steps, and also steps back.
  const int64_t jump = hasBFrames ? 4 * kJump : kJump;
  const bool isBetween =
      deviceStep < 0 && deviceStep > -std::clamp(previousDeviceStep_, kJump, jump);
  if (hasBFrames && isBetween) return deviceStep;
  if (deviceStep <= 0) return kUsualStep;
  const bool isSlowStream = deviceStep < kSlowest && deviceStep / 2 < previousDeviceStep_;
  const bool soundWentOn = deviceStep < 2 * msOfSoundSinceNewestPicture;
  return deviceStep < jump || isSlowStream || soundWentOn ? deviceStep : kUsualStep;
}

// Returns when to decode the next picture. Decoding times must always increase, but with B frames
// the show times don't. Therefore each picture gets the earliest show time that no other picture
// has used as its decoding time.
int64_t PictureClock::ChooseDecodeTime(int64_t showTime, int64_t step) {
  const int64_t stepBefore = allowsNegativeTimes_ ? step : 0;
  if (!hasPicture_)
    for (int i = 1; i <= reorderDepth_; ++i) freeDecodeTimes_.insert(showTime - i * stepBefore);
  freeDecodeTimes_.insert(showTime);
  return freeDecodeTimes_.extract(freeDecodeTimes_.begin()).value();
}

}  // namespace media
