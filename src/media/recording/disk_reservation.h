// Reserves disk space for the end of a file that is still being written.
#pragma once

#include <cstdint>
#include <string>

#include "base/clock.h"

namespace media {

// Other programs can't use the reserved space. If the file system can't reserve space, the disk's
// free space is checked from time to time instead. Only one thread at a time may use a
// DiskReservation.
class DiskReservation {
 public:
  explicit DiskReservation(const std::string& path);
  ~DiskReservation();  // releases the space that the file hasn't used
  DiskReservation(const DiskReservation&) = delete;
  DiskReservation& operator=(const DiskReservation&) = delete;

  // Must be called regularly while the file grows. "remainingSize" is the size of the data that
  // must still be written to finish the file. If this returns false, the disk is nearly full, and
  // the file must be finished immediately.
  bool EnsureSpaceToFinishFile(uint64_t fileSize, uint64_t remainingSize);

 private:
  bool ReserveDiskSpace(uint64_t fileSize);
  bool HasFreeDiskSpace(uint64_t remainingSize);

  const int file_;
  bool canReserve_ = true;
  uint64_t reservedSize_ = 0;  // the file can grow to this size in the reserved space
  // Used only if the file system can't reserve space:
  uint64_t remainingSize_ = 0;
  base::Clock::time_point nextCheck_;
};

}  // namespace media
