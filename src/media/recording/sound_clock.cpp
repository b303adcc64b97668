#include "media/recording/sound_clock.h"

namespace media {
namespace {

bool IsWithin(int64_t limit, int64_t time) {
  return time > -limit && time < limit;
}

}  // namespace

void SoundClock::OnNewPicture(const PictureClock::PictureTimes& times,
                              uint64_t pictureTimestampMs) {
  // If the timestamps of picture and sound differ by more than this, they come from different
  // clocks and can't be compared.
  constexpr int64_t kFarAway = 3000;
  const bool isWithSound =
      IsWithin(kFarAway, static_cast<int64_t>(pictureTimestampMs - newestDeviceMs_));
  if (!times.followsDeviceClock || !isWithSound) sharesPictureClock_ = false;
  if (times.step > 0) samplesSincePicture_ = 0;
}

std::optional<int64_t> SoundClock::AddSilentSamplesBeforeSound(const PictureClock& pictureClock,
                                                               uint64_t deviceMs) {
  const int64_t gap = MeasureGapInSamples(pictureClock, deviceMs);
  const int64_t slack = nextSoundTime_ > 0 ? sampleRate_ / 4 : 0;
  if (gap < -sampleRate_ / 4) return std::nullopt;
  const int64_t pause = gap > slack ? gap : 0;
  nextSoundTime_ += pause;
  return pause;
}

// Returns how many samples the file's sound is behind the sound that the device sends now. The
// result is negative if the file's sound is ahead.
int64_t SoundClock::MeasureGapInSamples(const PictureClock& pictureClock, uint64_t deviceMs) {
  constexpr int64_t kJump = 2000;
  const auto sincePicture =
      static_cast<int64_t>(deviceMs - pictureClock.newestPictureTimestampMs());
  const auto sinceSound = static_cast<int64_t>(deviceMs - newestDeviceMs_);
  newestDeviceMs_ = deviceMs;
  // Sound and pictures have the same clock if the timestamps of this sound and of the newest
  // picture are close together. When no pictures arrive for a while, the sound's timestamps run
  // ahead. Then the clock still counts as the same, as long as the sound's timestamps don't jump.
  sharesPictureClock_ =
      IsWithin(kJump, sincePicture) || (sharesPictureClock_ && IsWithin(kJump, sinceSound));
  const int64_t due =
      pictureClock.newestPictureShowTimeMs() + (sharesPictureClock_ ? sincePicture : 0);
  return due * sampleRate_ / 1000 - nextSoundTime_;
}

int64_t SoundClock::AddSilentSamplesDuringPause(const PictureClock& pictureClock) {
  const int64_t late = pictureClock.newestPictureShowTimeMs() * sampleRate_ / 1000 - nextSoundTime_;
  if (late < 5 * sampleRate_) return 0;
  const int64_t pause = late - 4 * sampleRate_;
  nextSoundTime_ += pause;
  return pause;
}

void SoundClock::AdvanceBySamples(int64_t samples) {
  nextSoundTime_ += samples;
  samplesSincePicture_ += samples;
}

}  // namespace media
