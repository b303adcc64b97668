#include "media/decoding_turn.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "base/undying.h"

namespace media {
namespace {

// One slot per processor isn't enough: without a graphics card, drawing would take too much
// processor time from the decoders.
constexpr unsigned kTurnsPerProcessor = 2;

struct Waiter {
  std::condition_variable changed;
  bool hasTurn = false;
};

struct Turns {
  std::mutex mutex;
  // Guarded by mutex:
  unsigned free = kTurnsPerProcessor * std::max(1u, std::thread::hardware_concurrency());
  std::deque<Waiter*> waiting;
};

Turns& AllTurns() {
  return base::Undying<Turns>();
}

}  // namespace

DecodingTurn::DecodingTurn() {
  Turns& turns = AllTurns();
  std::unique_lock lock(turns.mutex);
  if (turns.free > 0) {
    --turns.free;
    return;
  }
  Waiter waiter;
  turns.waiting.push_back(&waiter);
  waiter.changed.wait(lock, [&] { return waiter.hasTurn; });
}

DecodingTurn::~DecodingTurn() {
  Turns& turns = AllTurns();
  const std::lock_guard lock(turns.mutex);
  if (turns.waiting.empty()) {
    ++turns.free;
    return;
  }
  Waiter& next = *turns.waiting.front();
  turns.waiting.pop_front();
  next.hasTurn = true;
  next.changed.notify_one();
}

}  // namespace media
