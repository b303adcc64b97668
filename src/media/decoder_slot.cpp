#include "media/decoder_slot.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "base/never_destroyed_singleton.h"

namespace media {
namespace {

// How many threads per processor may decode video at the same time. With two, the decoders still
// get enough processor time when other threads are drawing.
constexpr unsigned kSlotsPerProcessor = 2;

struct Waiter {
  std::condition_variable changed;
  bool hasSlot = false;
};

struct SlotPool {
  std::mutex mutex;
  // Guarded by mutex:
  unsigned freeSlots = kSlotsPerProcessor * std::max(1u, std::thread::hardware_concurrency());
  std::deque<Waiter*> waiters;
};

SlotPool& GetSlotPool() {
  return base::NeverDestroyedSingleton<SlotPool>();
}

}  // namespace

DecoderSlot::DecoderSlot() {
  SlotPool& pool = GetSlotPool();
  std::unique_lock lock(pool.mutex);
  if (pool.freeSlots > 0) {
    --pool.freeSlots;
    return;
  }
  Waiter waiter;
  pool.waiters.push_back(&waiter);
  waiter.changed.wait(lock, [&] { return waiter.hasSlot; });
}

DecoderSlot::~DecoderSlot() {
  SlotPool& pool = GetSlotPool();
  const std::lock_guard lock(pool.mutex);
  if (pool.waiters.empty()) {
    ++pool.freeSlots;
    return;
  }
  Waiter& next = *pool.waiters.front();
  pool.waiters.pop_front();
  next.hasSlot = true;
  next.changed.notify_one();
}

}  // namespace media
