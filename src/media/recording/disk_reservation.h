// Room on the disk for the end of a file that is still being written.
#pragma once

#include <cstdint>
#include <string>

#include "base/clock.h"

namespace media {

// The disk keeps it for this file, whoever else writes there. Disks that can't do that are asked for
// their free space now and then. Not for several threads at once.
class DiskReservation {
 public:
  explicit DiskReservation(const std::string& path);
  ~DiskReservation();  // gives back what the file hasn't used
  DiskReservation(const DiskReservation&) = delete;
  DiskReservation& operator=(const DiskReservation&) = delete;

  // False when a file of so many bytes can't have an end of so many any more: write it now.
  bool EnsureSpace(uint64_t fileSize, uint64_t endSize);

 private:
  bool Reserve(uint64_t fileSize);
  bool HasFreeSpace(uint64_t endSize);

  const int file_;
  bool canReserve_ = true;
  uint64_t reservedSize_ = 0;  // bytes from the file's beginning on
  // Where the disk can't reserve any:
  uint64_t endSize_ = 0;
  base::Clock::time_point nextCheck_;
};

}  // namespace media
