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
  PictureClock(int picturesAhead, bool hasTimeBefore)
      : picturesAhead_(picturesAhead), hasTimeBefore_(hasTimeBefore) {}

  struct Times {
    int64_t shown;
    int64_t decoded;
    int64_t step;     // since the newest picture; below 0 for a B frame that is shown before it
    bool isByDevice;  // the device's clock says so
  };
  // Of the picture that the device sends now. So much sound has come since the newest one.
  Times Next(uint64_t deviceMs, int64_t soundMs);

  // The newest picture is the one that is shown last.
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
  int64_t deviceStep_ = 0;  // to the newest one from that before
  std::multiset<int64_t> decodingTimes_;
};

}  // namespace media
