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

// The sum of endSize_ of all files without reserved space. They usually share a disk, so its free
// space must be large enough for all of them.
std::atomic<uint64_t> allEndSizes = 0;

}  // namespace

DiskReservation::DiskReservation(const std::string& path)
    : file_(open(path.c_str(), O_WRONLY | O_CLOEXEC)) {}

DiskReservation::~DiskReservation() {
  allEndSizes -= endSize_;
  if (reservedSize_ > 0) {
    // If this fails, the file only occupies more disk space than it needs.
    [[maybe_unused]] const int result = ftruncate(file_, lseek(file_, 0, SEEK_END));
  }
  if (file_ >= 0) close(file_);
}

bool DiskReservation::EnsureSpace(uint64_t fileSize, uint64_t endSize) {
  constexpr uint64_t kAhead = 4 << 20;  // avoids a new reservation for every frame
  const uint64_t needed = fileSize + endSize;
  if (needed <= reservedSize_) return true;
  if (canReserve_ && (Reserve(needed + kAhead) || Reserve(needed))) return true;
  return !canReserve_ && HasFreeSpace(endSize);
}

// Reserves space for a file of this size. Returns false if the disk is full, the file would be too
// large, or the disk doesn't support reservations. Some disks, such as ZFS and those of Windows
// servers, report success without reserving anything. The file's number of blocks reveals that.
bool DiskReservation::Reserve(uint64_t fileSize) {
  constexpr uint64_t kBlock = 512;
  const int result = fallocate(file_, FALLOC_FL_KEEP_SIZE, static_cast<off_t>(reservedSize_),
                               static_cast<off_t>(fileSize - reservedSize_));
  struct stat file {};
  if (result == 0 && fstat(file_, &file) == 0 && file.st_blocks * kBlock >= fileSize) {
    reservedSize_ = fileSize;
    return true;
  }
  canReserve_ = result != 0 && (errno == ENOSPC || errno == EDQUOT || errno == EFBIG);
  return false;
}

// Returns whether the disk has free space for the ends of all files. Network disks may respond
// slowly, so the disk is checked again only when other programs could have filled it meanwhile.
bool DiskReservation::HasFreeSpace(uint64_t endSize) {
  constexpr uint64_t kFastestDisk = 4 << 20;  // bytes per millisecond
  constexpr uint64_t kMaxInterval = 1000;     // milliseconds
  allEndSizes += endSize - std::exchange(endSize_, endSize);
  const auto now = base::Clock::now();
  if (now < nextCheck_) return true;
  struct statvfs disk {};
  const bool isKnown = fstatvfs(file_, &disk) == 0 && disk.f_blocks > 0;  // 0 on some disks
  const uint64_t available = isKnown ? disk.f_bavail * disk.f_frsize : UINT64_MAX;
  const uint64_t freeSpace = available - std::min<uint64_t>(available, allEndSizes);
  nextCheck_ = now + base::milliseconds(std::min(freeSpace / kFastestDisk, kMaxInterval));
  return freeSpace > 0;
}

}  // namespace media
