// Still pictures from files of any format that FFmpeg reads.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct ImageFile {
  int width = 0;
  int height = 0;
  std::vector<uint8_t> rgba;  // rows from top to bottom
};

// Nothing, with the reason in the log, when the file is missing or no picture.
std::optional<ImageFile> LoadImageFile(const std::string& path);
