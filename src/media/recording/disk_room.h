// Reserves disk space for the end of a file that is still being written.
#pragma once

#include <cstdint>
#include <string>

#include "base/clock.h"

namespace media {

// Other programs can't use the reserved space. Some disks don't support reservations. For these,
// the free space is checked from time to time instead. Only one thread at a time may use a
// DiskReservation.
class DiskRoom {
 public:
  explicit DiskRoom(const std::string& path);
  ~DiskRoom();  // releases the space that the file hasn't used
  DiskRoom(const DiskRoom&) = delete;
  DiskRoom& operator=(const DiskRoom&) = delete;

  // Ensures that "endSize" bytes can still be appended to the file, which has "fileSize" bytes now.
  // Returns false if the disk is nearly full. The end of the file must be written at once then.
  bool Keep(uint64_t size, uint64_t end);

 private:
  bool Reserve(uint64_t size);
  bool IsFree(uint64_t end);

  const int file_;
  bool canReserve_ = true;
  uint64_t reserved_ = 0;  // the file can grow to this size in the reserved space
  // Used only if the disk doesn't support reservations:
  uint64_t end_ = 0;
  base::Clock::time_point nextLook_;
};

}  // namespace media
