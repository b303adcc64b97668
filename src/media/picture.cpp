#include "media/picture.h"

#include <mutex>
#include <utility>
#include <vector>

namespace media {

using Memory = std::unique_ptr<uint8_t[]>;

struct PicturePool::Store {
  std::mutex mutex;
  // Guarded by mutex:
  size_t size = 0;             // the size of the newest picture in bytes
  std::vector<Memory> unused;  // memory blocks of "size" bytes that can be reused

  Memory Allocate(size_t wantedSize) {
    {
      const std::lock_guard lock(mutex);
      if (size != wantedSize) unused.clear();
      size = wantedSize;
      if (!unused.empty()) {
        Memory memory = std::move(unused.back());
        unused.pop_back();
        return memory;
      }
    }
    return std::make_unique_for_overwrite<uint8_t[]>(wantedSize);
  }

  void Recycle(Memory memory, size_t memorySize) {
    const std::lock_guard lock(mutex);
    if (memorySize == size) unused.push_back(std::move(memory));
  }
};

PicturePool::PicturePool() : store_(std::make_shared<Store>()) {}

std::shared_ptr<uint8_t> PicturePool::AllocatePixels(size_t size) {
  return {store_->Allocate(size).release(),
          [store = store_, size](uint8_t* memory) { store->Recycle(Memory(memory), size); }};
}

}  // namespace media
