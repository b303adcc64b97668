#include "media/recording/sound_clock.h"

namespace media {
namespace {

bool IsWithin(int64_t limit, int64_t time) {
  return time > -limit && time < limit;
}

}  // namespace

void SoundClock::OnPicture(const PictureClock::Times& times, uint64_t deviceMs) {
  // If the timestamps of picture and sound are further apart than this, they can't be compared. The
  // device's clock may have been set while sound still arrives with the old time, or the sound's
  // clock runs at another speed.
  constexpr int64_t kFarAway = 3000;
  const bool isWithSound = IsWithin(kFarAway, static_cast<int64_t>(deviceMs - newestByDevice_));
  if (!times.isByDevice || !isWithSound) hasPicturesClock_ = false;
  if (times.step > 0) sincePicture_ = 0;
}

std::optional<int64_t> SoundClock::Pause(const PictureClock& pictures, uint64_t deviceMs) {
  const int64_t gap = Gap(pictures, deviceMs);
  const int64_t slack = time_ > 0 ? sampleRate_ / 4 : 0;
  if (gap < -sampleRate_ / 4) return std::nullopt;
  const int64_t pause = gap > slack ? gap : 0;
  time_ += pause;
  return pause;
}

// Returns how many samples are missing between the end of the file's sound and the sound that the
// device sends now. The result is negative if the file has too much sound already.
int64_t SoundClock::Gap(const PictureClock& pictures, uint64_t deviceMs) {
  constexpr int64_t kJump = 2000;
  const auto sincePicture = static_cast<int64_t>(deviceMs - pictures.newestByDevice());
  const auto sinceSound = static_cast<int64_t>(deviceMs - newestByDevice_);
  newestByDevice_ = deviceMs;
  // While pictures are lost, the sound's timestamps can move far away from the newest picture. They
  // remain comparable as long as they don't jump.
  hasPicturesClock_ =
      IsWithin(kJump, sincePicture) || (hasPicturesClock_ && IsWithin(kJump, sinceSound));
  const int64_t due = pictures.newest() + (hasPicturesClock_ ? sincePicture : 0);
  return due * sampleRate_ / 1000 - time_;
}

int64_t SoundClock::PauseSoFar(const PictureClock& pictures) {
  const int64_t late = pictures.newest() * sampleRate_ / 1000 - time_;
  if (late < 5 * sampleRate_) return 0;
  const int64_t pause = late - 4 * sampleRate_;
  time_ += pause;
  return pause;
}

void SoundClock::Advance(int64_t samples) {
  time_ += samples;
  sincePicture_ += samples;
}

}  // namespace media
