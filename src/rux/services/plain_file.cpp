#include "rux/services/plain_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

namespace rux {

PlainFile::PlainFile(const std::string& path, Mode mode) {
  constexpr int kFlags[] = {O_RDONLY, O_RDWR, O_RDWR | O_CREAT | O_TRUNC};
  fd_ = open(path.c_str(), kFlags[mode] | O_CLOEXEC | O_NONBLOCK, 0666);
  struct stat status {};
  if (fd_ >= 0 && (fstat(fd_, &status) != 0 || !S_ISREG(status.st_mode))) Close();
}

PlainFile& PlainFile::operator=(PlainFile&& other) noexcept {
  std::swap(fd_, other.fd_);
  return *this;
}

int64_t PlainFile::Length() const {
  struct stat status {};
  return fstat(fd_, &status) == 0 ? status.st_size : 0;
}

std::string PlainFile::Read(int64_t position, size_t size) const {
  std::string data(size, '\0');
  size_t length = 0;
  while (length < size) {
    const ssize_t part = pread(fd_, &data[length], size - length, position + length);
    if (part <= 0) break;
    length += part;
  }
  data.resize(length);
  return data;
}

bool PlainFile::Write(int64_t position, std::string_view data) {
  while (!data.empty()) {
    const ssize_t part = pwrite(fd_, data.data(), data.size(), position);
    if (part <= 0) return false;
    data.remove_prefix(part);
    position += part;
  }
  return true;
}

bool PlainFile::Cut(int64_t length) {
  return ftruncate(fd_, length) == 0;
}

bool PlainFile::Close() {
  return fd_ < 0 || close(std::exchange(fd_, -1)) == 0;
}

}  // namespace rux
