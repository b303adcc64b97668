// Decoded pictures. They are passed on without copying their pixels.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace media {

struct Picture {
  int width = 0;
  int height = 0;
  // The pixels in 8-bit RGBA format, from top to bottom, without gaps between the rows. They don't
  // change as long as a copy of this pointer exists. After that, the memory is reused for another
  // picture.
  std::shared_ptr<const uint8_t> rgba;
  uint64_t ms = 0;  // when to show the picture, in milliseconds of the device's clock
};

// Allocates the memory for one stream's pictures, and reuses it when the pictures are no longer
// needed. Pictures can be released on any thread, even after the pool has been destroyed.
class PicturePool {
 public:
  PicturePool();

  std::shared_ptr<uint8_t> AllocatePixels(size_t size);

 private:
  struct Store;
  std::shared_ptr<Store> store_;
};

}  // namespace media
