// A decoded picture that is handed on without a copy.
#pragma once

#include <cstdint>
#include <memory>

namespace media {

struct Picture {
  int width = 0;
  int height = 0;
  // 8-bit RGBA, rows from top to bottom without gaps. Keep the pointer to keep the picture: its
  // pixels don't change while somebody holds it, and the memory is used again afterwards.
  std::shared_ptr<const uint8_t> rgba;
};

}  // namespace media
