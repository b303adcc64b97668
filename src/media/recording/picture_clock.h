// Calculates the timestamps of the pictures in a recorded file.
#pragma once

#include <cstdint>
#include <set>

namespace media {

// Uses the device's timestamps if they are plausible. If the device's clock stands still, goes back
// or jumps, the time between the pictures is estimated. All times are in milliseconds. Times in the
// file begin at 0.
class PictureClock {
 public:
  PictureClock() = default;
  // "reorderDepth" is the number returned by VideoDecoder::GetReorderDepth. It is 0 without B
  // frames. "allowsNegativeTimes" says whether the file can store decoding times before 0.
  PictureClock(int reorderDepth, bool allowsNegativeTimes)
      : reorderDepth_(reorderDepth), allowsNegativeTimes_(allowsNegativeTimes) {}

  struct PictureTimes {
    int64_t showTime;
    int64_t decodeTime;
    // How much later this picture is shown than all previous pictures. Negative if it is shown
    // before one of them, which happens with B frames. For the first picture, this is an estimate.
    int64_t step;
    bool followsDeviceClock;  // "step" was taken from the device's clock, not estimated
  };
  // Returns when to decode and when to show the next picture of the recorded file. Must be called
  // once for each picture, in the order in which the device sends them.
  // "msOfSoundSinceNewestPicture" is the length of the sound that has arrived since the previous
  // call.
  PictureTimes ScheduleNextPicture(uint64_t deviceTimestampMs, int64_t msOfSoundSinceNewestPicture);

  // Returns when the newest picture is shown in the file. With B frames, the newest picture is the
  // one that is shown last, not the one that arrived last.
  int64_t newestPictureShowTimeMs() const { return newestShowTime_; }
  // Returns the device's timestamp of the newest picture.
  uint64_t newestPictureTimestampMs() const { return newestDeviceMs_; }

 private:
  int64_t ChooseTimeStep(int64_t deviceStep, int64_t msOfSoundSinceNewestPicture) const;
  int64_t ChooseDecodeTime(int64_t showTime, int64_t step);

  int reorderDepth_ = 0;
  bool allowsNegativeTimes_ = true;
  bool hasPicture_ = false;
  int64_t newestShowTime_ = 0;
  uint64_t newestDeviceMs_ = 0;
  // The time between the two newest pictures, according to the device's clock.
  int64_t previousDeviceStep_ = 0;
  std::multiset<int64_t> freeDecodeTimes_;
};

}  // namespace media
