// Checks and chooses the paths to which pictures and recordings are written.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <string>

namespace media {

// Returns true if there is a regular file at this path, or no file at all. Other files must not be
// written to: a pipe would block until another program reads it, and a device file would be deleted
// if the recording failed.
inline bool IsRegularFileOrMissing(const std::string& path) {
  std::error_code error;
  const std::filesystem::file_status status = std::filesystem::status(path, error);
  return !std::filesystem::exists(status) || std::filesystem::is_regular_file(status);
}

// Returns a path for a temporary file, which can replace the file at the given path when it is
// complete. The temporary file is in the same folder, and each thread gets its own path.
inline std::string GetTemporaryPath(const std::filesystem::path& path) {
  return path.parent_path() / ("." + std::to_string(gettid()) + ".new");
}

}  // namespace media
