// Checks and chooses the paths to which pictures and recordings are written.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <string>

namespace media {

// Returns whether the path names a regular file or nothing yet. Other files must not be written to:
// a pipe would block until another program reads it, and a device file would be deleted if the
// recording failed.
inline bool IsRegularFileOrMissing(const std::string& path) {
  std::error_code error;
  const std::filesystem::file_status status = std::filesystem::status(path, error);
  return !std::filesystem::exists(status) || std::filesystem::is_regular_file(status);
}

// Returns the path of a temporary file in the same folder, which can replace the given file once it
// is complete. Each thread gets its own path. The temporary name doesn't contain the file's name,
// which may have the maximum length already.
inline std::string GetTemporaryPath(const std::filesystem::path& path) {
  return path.parent_path() / ("." + std::to_string(gettid()) + ".new");
}

}  // namespace media
