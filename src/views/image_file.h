// Loads still pictures from files, in any format that FFmpeg can read.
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

// Loads a picture from a file. Returns nullopt and logs the reason if the file doesn't exist or
// isn't a picture.
std::optional<ImageFile> LoadImageFile(const std::string& path);
