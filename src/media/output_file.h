// Where pictures and recordings are written.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <string>

namespace media {

// Whether a file is there or can be made. A pipe would wait for its reader, and a device be removed
// with the recording that fails.
inline bool IsRegularFileOrMissing(const std::string& path) {
  std::error_code error;
  const std::filesystem::file_status status = std::filesystem::status(path, error);
  return !std::filesystem::exists(status) || std::filesystem::is_regular_file(status);
}

// A name beside the file for what is to take its place. Each thread has its own. The file's name may be
// as long as names can be.
inline std::string GetTemporaryPath(const std::filesystem::path& path) {
  return path.parent_path() / ("." + std::to_string(gettid()) + ".new");
}

}  // namespace media
