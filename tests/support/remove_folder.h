// The end of a folder with recordings.
#pragma once

#include <filesystem>
#include <system_error>

namespace test_support {

// A recording may just be getting its last form there, under another name.
inline void RemoveFolder(const std::filesystem::path& folder) {
  std::error_code error;
  do {
    std::filesystem::remove_all(folder, error);
  } while (error == std::errc::directory_not_empty);
}

}  // namespace test_support
