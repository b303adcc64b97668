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

// Bytes that the ends of all files may take that have none reserved: most share a disk.
std::atomic<uint64_t> allEndSizes = 0;

}  // namespace

DiskReservation::DiskReservation(const std::string& path)
    : file_(open(path.c_str(), O_WRONLY | O_CLOEXEC)) {}

DiskReservation::~DiskReservation() {
  allEndSizes -= endSize_;
  if (reservedSize_ > 0) {
    // Should that fail, the blocks stay the file's.
    [[maybe_unused]] const int result = ftruncate(file_, lseek(file_, 0, SEEK_END));
  }
  if (file_ >= 0) close(file_);
}

bool DiskReservation::EnsureSpace(uint64_t fileSize, uint64_t endSize) {
  constexpr uint64_t kAhead = 4 << 20;  // else the disk would be asked after every frame
  const uint64_t needed = fileSize + endSize;
  if (needed <= reservedSize_) return true;
  if (canReserve_ && (Reserve(needed + kAhead) || Reserve(needed))) return true;
  return !canReserve_ && HasFreeSpace(endSize);
}

// False when the disk is full, or the file as large as it may get there. Some disks, such as ZFS and
// those of Windows servers, agree and reserve nothing.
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

// Network disks may answer slowly, so each answer counts until somebody could have filled the disk.
bool DiskReservation::HasFreeSpace(uint64_t endSize) {
  constexpr uint64_t kFastestDisk = 4 << 20;  // bytes a millisecond
  constexpr uint64_t kMaxInterval = 1000;     // milliseconds
  allEndSizes += endSize - std::exchange(endSize_, endSize);
  const auto now = base::Clock::now();
  if (now < nextCheck_) return true;
  struct statvfs disk {};
  const bool isKnown = fstatvfs(file_, &disk) == 0 && disk.f_blocks > 0;  // some don't tell it
  const uint64_t available = isKnown ? disk.f_bavail * disk.f_frsize : UINT64_MAX;
  const uint64_t freeSpace = available - std::min<uint64_t>(available, allEndSizes);
  nextCheck_ = now + base::milliseconds(std::min(freeSpace / kFastestDisk, kMaxInterval));
  return freeSpace > 0;
}

}  // namespace media
