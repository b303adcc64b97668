// Room on the disk for the end of a file that is still being written.
#pragma once

#include <cstdint>
#include <string>

#include "base/clock.h"

namespace media {

// The disk keeps it for this file, whoever else writes there. Disks that can't do that are asked for
// their free space now and then. Not for several threads at once.
class DiskRoom {
 public:
  explicit DiskRoom(const std::string& path);
  ~DiskRoom();  // gives back what the file hasn't used
  DiskRoom(const DiskRoom&) = delete;
  DiskRoom& operator=(const DiskRoom&) = delete;

  // False when a file of so many bytes can't have an end of so many any more: write it now.
  bool Keep(uint64_t size, uint64_t end);

 private:
  bool Reserve(uint64_t size);
  bool IsFree(uint64_t end);

  const int file_;
  bool canReserve_ = true;
  uint64_t reserved_ = 0;  // bytes from the file's beginning on
  // Where the disk can't reserve any:
  uint64_t end_ = 0;
  base::Clock::time_point nextLook_;
};

}  // namespace media
