// Determines the times at which a recording shows its pictures.
#pragma once

#include <cstdint>
#include <set>

namespace media {

// Uses the device's timestamps if they are plausible. The device's clock may also stand still, go
// back or jump, and the distance between the pictures is estimated then. All times are in
// milliseconds. Times in the file begin at 0.
class PictureClock {
 public:
  PictureClock() = default;
  // "reorderDepth" is the number returned by VideoDecoder::GetReorderDepth. It is 0 without B
  // frames. "allowsNegativeTimes" says whether the file can store decoding times before 0.
  PictureClock(int picturesAhead, bool hasTimeBefore)
      : picturesAhead_(picturesAhead), hasTimeBefore_(hasTimeBefore) {}

  struct Times {
    int64_t shown;
    int64_t decoded;
    int64_t step;     // time since the newest picture. Negative for a B frame that precedes it
    bool isByDevice;  // the step was taken from the device's clock, not estimated
  };
  // Returns the times of the next picture that the device sends. "soundMsSincePicture" is the
  // length of the sound that has arrived since the newest picture.
  Times Next(uint64_t deviceMs, int64_t soundMs);

  // These return the time of the newest picture, in the file and by the device's clock. With B
  // frames, the newest picture is the one that is shown last, not the one that arrived last.
  int64_t newest() const { return newest_; }
  uint64_t newestByDevice() const { return newestByDevice_; }

 private:
  int64_t Step(int64_t deviceStep, int64_t soundMs) const;
  int64_t DecodingTime(int64_t shown, int64_t step);

  int picturesAhead_ = 0;
  bool hasTimeBefore_ = true;
  bool hasBegun_ = false;
  int64_t newest_ = 0;
  uint64_t newestByDevice_ = 0;
  // The distance between the two newest pictures by the device's clock.
  int64_t deviceStep_ = 0;
  std::multiset<int64_t> decodingTimes_;
};

}  // namespace media
