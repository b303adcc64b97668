// A regular file, which is read and written at given positions.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

namespace rux {

class RegularFile {
 public:
  enum Mode { kRead, kUpdate, kCreate };

  RegularFile() = default;
  // Opens a file. If that fails, or if the path isn't a regular file, the object converts to false.
  RegularFile(const std::string& path, Mode mode);
  RegularFile(RegularFile&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  RegularFile& operator=(RegularFile&& other) noexcept;
  ~RegularFile() { Close(); }

  explicit operator bool() const { return fd_ >= 0; }
  int64_t GetLength() const;
  // Reads "size" bytes, or fewer if the file ends earlier.
  std::string Read(int64_t position, size_t size) const;
  bool Write(int64_t position, std::string_view data);
  bool Truncate(int64_t length);
  bool Close();

 private:
  int fd_ = -1;
};

}  // namespace rux
