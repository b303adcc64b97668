#include "media/recording/disk_reservation.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <utility>

namespace media {
namespace {

// How many bytes are still needed to finish all files for which no space could be reserved. The
// files are usually on the same disk and share its free space.
std::atomic<uint64_t> allRemainingSizes = 0;

}  // namespace

DiskReservation::DiskReservation(const std::string& path)
    : file_(open(path.c_str(), O_WRONLY | O_CLOEXEC)) {}

DiskReservation::~DiskReservation() {
  allRemainingSizes -= remainingSize_;
  if (reservedSize_ > 0) {
    // If ftruncate fails, the file only occupies more disk space than it needs.
    [[maybe_unused]] const int result = ftruncate(file_, lseek(file_, 0, SEEK_END));
  }
  if (file_ >= 0) close(file_);
}

bool DiskReservation::EnsureSpaceToFinishFile(uint64_t fileSize, uint64_t remainingSize) {
  // Reserve more than is needed now, so that not every frame requires a new reservation.
  constexpr uint64_t kAhead = 4 << 20;
  const uint64_t needed = fileSize + remainingSize;
  if (needed <= reservedSize_) return true;
  if (canReserve_ && (ReserveDiskSpace(needed + kAhead) || ReserveDiskSpace(needed))) return true;
  return !canReserve_ && HasFreeDiskSpace(remainingSize);
}

// Reserves space for a file of this size. Returns false if the disk is full, if the disk doesn't
// support reservations, or if the file would be too large for the disk's file system.
bool DiskReservation::ReserveDiskSpace(uint64_t fileSize) {
  constexpr uint64_t kBlock = 512;
  const int result = fallocate(file_, FALLOC_FL_KEEP_SIZE, static_cast<off_t>(reservedSize_),
                               static_cast<off_t>(fileSize - reservedSize_));
  struct stat file {};
  // Some file systems, such as ZFS and the shares of Windows servers, report success without
  // reserving anything. Therefore check how many blocks the file occupies.
  if (result == 0 && fstat(file_, &file) == 0 && file.st_blocks * kBlock >= fileSize) {
    reservedSize_ = fileSize;
    return true;
  }
  canReserve_ = result != 0 && (errno == ENOSPC || errno == EDQUOT || errno == EFBIG);
  return false;
}

// Returns whether the disk has enough free space to finish all files. Doesn't ask the disk every
// time, because a network disk can take long to answer.
bool DiskReservation::HasFreeDiskSpace(uint64_t remainingSize) {
  constexpr uint64_t kFastestDisk = 4 << 20;  // bytes per millisecond
  constexpr uint64_t kMaxInterval = 1000;     // milliseconds
  allRemainingSizes += remainingSize - std::exchange(remainingSize_, remainingSize);
  const auto now = base::Clock::now();
  if (now < nextCheck_) return true;
  struct statvfs disk {};
  // Some disks report 0 blocks. Their free space isn't known, so assume that it is large enough.
  const bool isKnown = fstatvfs(file_, &disk) == 0 && disk.f_blocks > 0;
  const uint64_t available = isKnown ? disk.f_bavail * disk.f_frsize : UINT64_MAX;
  const uint64_t freeSpace = available - std::min<uint64_t>(available, allRemainingSizes);
  nextCheck_ = now + base::milliseconds(std::min(freeSpace / kFastestDisk, kMaxInterval));
  return freeSpace > 0;
}

}  // namespace media
