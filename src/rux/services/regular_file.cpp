#include "rux/services/regular_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

namespace rux {

RegularFile::RegularFile(const std::string& path, Mode mode) {
  constexpr int kFlags[] = {O_RDONLY, O_RDWR, O_RDWR | O_CREAT | O_TRUNC};
  fd_ = open(path.c_str(), kFlags[mode] | O_CLOEXEC | O_NONBLOCK, 0666);
  struct stat status {};
  if (fd_ >= 0 && (fstat(fd_, &status) != 0 || !S_ISREG(status.st_mode))) Close();
}

RegularFile& RegularFile::operator=(RegularFile&& other) noexcept {
  std::swap(fd_, other.fd_);
  return *this;
}

int64_t RegularFile::GetLength() const {
  struct stat status {};
  return fstat(fd_, &status) == 0 ? status.st_size : 0;
}

std::string RegularFile::Read(int64_t position, size_t size) const {
  std::string data(size, '\0');
  size_t length = 0;
  while (length < size) {
    const ssize_t count = pread(fd_, &data[length], size - length, position + length);
    if (count <= 0) break;
    length += count;
  }
  data.resize(length);
  return data;
}

bool RegularFile::Write(int64_t position, std::string_view data) {
  while (!data.empty()) {
    const ssize_t count = pwrite(fd_, data.data(), data.size(), position);
    if (count <= 0) return false;
    data.remove_prefix(count);
    position += count;
  }
  return true;
}

bool RegularFile::Truncate(int64_t length) {
  return ftruncate(fd_, length) == 0;
}

bool RegularFile::Close() {
  return fd_ < 0 || close(std::exchange(fd_, -1)) == 0;
}

}  // namespace rux
