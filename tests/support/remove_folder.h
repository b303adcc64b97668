// Removes a folder to which recordings may still be written.
#pragma once

#include <filesystem>
#include <system_error>

namespace test_support {

// Tries again until the folder is empty: a recording that is just being completed may create
// another file in the folder.
inline void RemoveFolder(const std::filesystem::path& folder) {
  std::error_code error;
  do {
    std::filesystem::remove_all(folder, error);
  } while (error == std::errc::directory_not_empty);
}

}  // namespace test_support
