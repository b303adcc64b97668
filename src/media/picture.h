// Decoded pictures, handed on without a copy.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace media {

struct Picture {
  int width = 0;
  int height = 0;
  // 8-bit RGBA, rows from top to bottom without gaps. Keep the pointer to keep the picture: its
  // pixels don't change while somebody holds it, and the memory is used again afterwards.
  std::shared_ptr<const uint8_t> rgba;
  uint64_t ms = 0;  // when it is shown, by the device's clock
};

// Memory for the pictures of one stream. Pictures may be given back on any thread, also after the
// pool's end.
class PicturePool {
 public:
  PicturePool();

  std::shared_ptr<uint8_t> AllocatePixels(size_t size);

 private:
  struct Store;
  std::shared_ptr<Store> store_;
};

}  // namespace media
