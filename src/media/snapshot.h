// Pictures as files.
#pragma once

#include <string>

#include "media/picture.h"

namespace media {

// Writes an RGB picture of the given size, uncompressed. False when the file can't be written.
bool WritePNG(const Picture& picture, int width, int height, const std::string& path);

}  // namespace media
