// When a recording shows its pictures.
#pragma once

#include <cstdint>
#include <set>

namespace media {

// Takes the device's times where they make sense: its clock may stand still, go back or jump. All times
// are in milliseconds, those in the file begin with 0.
class PictureClock {
 public:
  PictureClock() = default;
  // So many pictures may come before one that is shown earlier, and whether the file has time for
  // decoding before its beginning.
  PictureClock(int reorderDepth, bool allowsNegativeTimes)
      : reorderDepth_(reorderDepth), allowsNegativeTimes_(allowsNegativeTimes) {}

  struct Times {
    int64_t showTime;
    int64_t decodeTime;
    int64_t step;  // since the newest picture; below 0 for a B frame that is shown before it
    bool followsDeviceClock;  // the device's clock says so
  };
  // Of the picture that the device sends now. So much sound has come since the newest one.
  Times GetNextPictureTimes(uint64_t deviceMs, int64_t soundMsSincePicture);

  // The newest picture is the one that is shown last.
  int64_t newestShowTime() const { return newestShowTime_; }
  uint64_t newestDeviceMs() const { return newestDeviceMs_; }

 private:
  int64_t ChooseStep(int64_t deviceStep, int64_t soundMsSincePicture) const;
  int64_t ChooseDecodeTime(int64_t showTime, int64_t step);

  int reorderDepth_ = 0;
  bool allowsNegativeTimes_ = true;
  bool hasPicture_ = false;
  int64_t newestShowTime_ = 0;
  uint64_t newestDeviceMs_ = 0;
  int64_t previousDeviceStep_ = 0;  // to the newest one from that before
  std::multiset<int64_t> freeDecodeTimes_;
};

}  // namespace media
