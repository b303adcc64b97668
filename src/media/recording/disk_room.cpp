#include "media/recording/disk_room.h"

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
std::atomic<uint64_t> allEnds = 0;

}  // namespace

DiskRoom::DiskRoom(const std::string& path) : file_(open(path.c_str(), O_WRONLY | O_CLOEXEC)) {}

DiskRoom::~DiskRoom() {
  allEnds -= end_;
  if (reserved_ > 0) {
    // Should that fail, the blocks stay the file's.
    [[maybe_unused]] const int result = ftruncate(file_, lseek(file_, 0, SEEK_END));
  }
  if (file_ >= 0) close(file_);
}

bool DiskRoom::Keep(uint64_t size, uint64_t end) {
  constexpr uint64_t kAhead = 4 << 20;  // else the disk would be asked after every frame
  const uint64_t needed = size + end;
  if (needed <= reserved_) return true;
  if (canReserve_ && (Reserve(needed + kAhead) || Reserve(needed))) return true;
  return !canReserve_ && IsFree(end);
}

// False when the disk is full, or the file as large as it may get there. Some disks, such as ZFS and
// those of Windows servers, agree and reserve nothing.
bool DiskRoom::Reserve(uint64_t size) {
  constexpr uint64_t kBlock = 512;
  const int result = fallocate(file_, FALLOC_FL_KEEP_SIZE, static_cast<off_t>(reserved_),
                               static_cast<off_t>(size - reserved_));
  struct stat file {};
  if (result == 0 && fstat(file_, &file) == 0 && file.st_blocks * kBlock >= size) {
    reserved_ = size;
    return true;
  }
  canReserve_ = result != 0 && (errno == ENOSPC || errno == EDQUOT || errno == EFBIG);
  return false;
}

// Network disks may answer slowly, so each answer counts until somebody could have filled the disk.
bool DiskRoom::IsFree(uint64_t end) {
  constexpr uint64_t kFastestDisk = 4 << 20;  // bytes a millisecond
  constexpr uint64_t kLongest = 1000;         // milliseconds
  allEnds += end - std::exchange(end_, end);
  const auto now = base::Clock::now();
  if (now < nextLook_) return true;
  struct statvfs disk {};
  const bool isKnown = fstatvfs(file_, &disk) == 0 && disk.f_blocks > 0;  // some don't tell it
  const uint64_t available = isKnown ? disk.f_bavail * disk.f_frsize : UINT64_MAX;
  const uint64_t room = available - std::min<uint64_t>(available, allEnds);
  nextLook_ = now + base::milliseconds(std::min(room / kFastestDisk, kLongest));
  return room > 0;
}

}  // namespace media
