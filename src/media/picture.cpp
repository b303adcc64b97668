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
  std::vector<Memory> unused;  // memory of this size that can be reused

  Memory Take(size_t wanted) {
    {
      const std::lock_guard lock(mutex);
      if (size != wanted) unused.clear();
      size = wanted;
      if (!unused.empty()) {
        Memory memory = std::move(unused.back());
        unused.pop_back();
        return memory;
      }
    }
    return std::make_unique_for_overwrite<uint8_t[]>(wanted);
  }

  void GiveBack(Memory memory, size_t memorySize) {
    const std::lock_guard lock(mutex);
    if (memorySize == size) unused.push_back(std::move(memory));
  }
};

PicturePool::PicturePool() : store_(std::make_shared<Store>()) {}

std::shared_ptr<uint8_t> PicturePool::Take(size_t size) {
  return {store_->Take(size).release(),
          [store = store_, size](uint8_t* memory) { store->GiveBack(Memory(memory), size); }};
}

}  // namespace media
