// Writes pictures to PNG files.
#pragma once

#include <string>

#include "media/picture.h"

namespace media {

// Scales the picture to the given size and writes it to a PNG file without compression. Returns
// false if the file can't be written.
bool WritePNG(const Picture& picture, int width, int height, const std::string& path);

}  // namespace media
