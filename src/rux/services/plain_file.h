// A file whose every read and write names its place and can fail.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

namespace rux {

class PlainFile {
 public:
  enum Mode { kRead, kUpdate, kNew };

  PlainFile() = default;
  PlainFile(const std::string& path, Mode mode);  // false when that fails or it is no plain file
  PlainFile(PlainFile&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  PlainFile& operator=(PlainFile&& other) noexcept;
  ~PlainFile() { Close(); }

  explicit operator bool() const { return fd_ >= 0; }
  int64_t Length() const;
  std::string Read(int64_t position, size_t size) const;  // less where the file ends
  bool Write(int64_t position, std::string_view data);
  bool Cut(int64_t length);
  bool Close();

 private:
  int fd_ = -1;
};

}  // namespace rux
