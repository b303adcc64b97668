// When a recording's sound is heard.
#pragma once

#include <cstdint>
#include <optional>

#include "media/recording/picture_clock.h"

namespace media {

// Sound follows sound, except where it has left the pictures. Times in the file are in samples.
class SoundClock {
 public:
  SoundClock() = default;
  explicit SoundClock(int sampleRate) : sampleRate_(sampleRate) {}

  // Where the sound goes on in the file.
  int64_t nextSoundTime() const { return nextSoundTime_; }
  int64_t GetSoundMsSincePicture() const { return samplesSincePicture_ * 1000 / sampleRate_; }

  // For each picture, once it has its times.
  void OnPicture(const PictureClock::Times& times, uint64_t deviceMs);

  // The silence that has to come before the sound that the device sends now; time() is behind it.
  // Nothing for sound that is too early for the pictures: it is left out.
  std::optional<int64_t> AddSilenceBeforeSound(const PictureClock& pictures, uint64_t deviceMs);
  // The silence that a long pause already has, while it lasts. time() is behind it.
  int64_t AddSilenceDuringPause(const PictureClock& pictures);
  // So much sound is written.
  void Advance(int64_t samples);

 private:
  int64_t MeasureGap(const PictureClock& pictures, uint64_t deviceMs);

  int sampleRate_ = 8000;
  int64_t nextSoundTime_ = 0;
  int64_t samplesSincePicture_ = 0;  // samples
  uint64_t newestDeviceMs_ = 0;      // milliseconds
  bool sharesPictureClock_ = false;
};

}  // namespace media
