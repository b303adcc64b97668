// Calculates the timestamps of the sound in a recorded file.
#pragma once

#include <cstdint>
#include <optional>

#include "media/recording/picture_clock.h"

namespace media {

// Decides at which time in the recorded file each sound packet begins. Usually this is the end of
// the previous packet. If the sound no longer matches the pictures, silence is added or a packet is
// left out.
class SoundClock {
 public:
  SoundClock() = default;
  explicit SoundClock(int sampleRate) : sampleRate_(sampleRate) {}

  // Returns the time in the file at which the next sound begins, in samples.
  int64_t nextSoundTimeInSamples() const { return nextSoundTime_; }
  int64_t GetMsOfSoundSinceNewestPicture() const {
    return samplesSincePicture_ * 1000 / sampleRate_;
  }

  // Must be called for each picture, with the times that PictureClock has returned for it.
  void OnNewPicture(const PictureClock::PictureTimes& times, uint64_t pictureTimestampMs);

  // Must be called before each sound packet. Returns how many samples of silence to write before
  // the packet, usually 0. Returns nullopt if the packet must be left out, because the sound in the
  // file is ahead of the pictures.
  std::optional<int64_t> AddSilentSamplesBeforeSound(const PictureClock& pictureClock,
                                                     uint64_t deviceMs);
  // Must be called after each picture. Returns how many samples of silence to write now. This is 0
  // unless the sound in the file is several seconds behind the pictures.
  int64_t AddSilentSamplesDuringPause(const PictureClock& pictureClock);
  // Must be called after each sound packet has been written to the file. "samples" is the packet's
  // length, without the silence before it.
  void AdvanceBySamples(int64_t samples);

 private:
  int64_t MeasureGapInSamples(const PictureClock& pictureClock, uint64_t deviceMs);

  int sampleRate_ = 8000;
  int64_t nextSoundTime_ = 0;
  int64_t samplesSincePicture_ = 0;  // samples that were written since the newest picture
  uint64_t newestDeviceMs_ = 0;      // the device's timestamp of the newest sound, in milliseconds
  bool sharesPictureClock_ = false;  // timestamps of sound and pictures can be compared
};

}  // namespace media
