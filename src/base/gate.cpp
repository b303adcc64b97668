#include "base/gate.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>

namespace base {

// The threads that are closing gates.
struct Gate::Closers {
  std::mutex mutex;  // all gates'
  std::condition_variable changed;
  // Guarded by mutex:
  std::map<std::thread::id, const Gate*> gates;

  static Closers& All() {
    static Closers& all = *new Closers;  // gates may outlive static objects
    return all;
  }

  // Whether a thread can't go on before the other one does.
  bool Needs(std::thread::id thread, std::thread::id other) const {
    std::vector<std::thread::id> needed{thread};
    for (size_t i = 0; i < needed.size(); ++i) {
      if (needed[i] == other) return true;
      const auto closer = gates.find(needed[i]);
      if (closer == gates.end()) continue;
      for (const std::thread::id inside : closer->second->inside_) {
        if (std::ranges::find(needed, inside) == needed.end()) needed.push_back(inside);
      }
    }
    return false;
  }
};

bool Gate::Enter() {
  const std::lock_guard lock(Closers::All().mutex);
  if (!closed_) inside_.push_back(std::this_thread::get_id());
  return !closed_;
}

void Gate::Leave() {
  Closers& closers = Closers::All();
  const std::lock_guard lock(closers.mutex);
  inside_.erase(std::ranges::find(inside_, std::this_thread::get_id()));
  if (!closers.gates.empty()) closers.changed.notify_all();
}

bool Gate::IsInside() const {
  const std::lock_guard lock(Closers::All().mutex);
  return std::ranges::find(inside_, std::this_thread::get_id()) != inside_.end();
}

void Gate::Open() {
  const std::lock_guard lock(Closers::All().mutex);
  closed_ = false;
}

bool Gate::Close() {
  const auto self = std::this_thread::get_id();
  Closers& closers = Closers::All();
  std::unique_lock lock(closers.mutex);
  closed_ = true;
  closers.gates[self] = this;
  closers.changed.notify_all();
  closers.changed.wait(lock, [&] {
    return std::ranges::all_of(inside_, [&](auto one) { return closers.Needs(one, self); });
  });
  closers.gates.erase(self);
  return inside_.empty();
}

}  // namespace base
