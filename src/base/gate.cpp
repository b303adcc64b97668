#include "base/gate.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>

#include "base/undying.h"

namespace base {

// Lists all threads that are waiting for callbacks to return or for another thread. This shows when
// threads would wait for each other forever.
struct Gate::Closers {
  struct Closer {
    const Gate* gate;                      // the gate whose callbacks it waits for, or null
    std::vector<std::thread::id> awaited;  // the threads that it is still waiting for
  };

  std::mutex mutex;  // shared by all gates
  std::condition_variable changed;
  // Guarded by mutex:
  std::map<std::thread::id, Closer> all;  // the key is the waiting thread

  static Closers& Get() { return Undying<Closers>(); }

  void Add(Closer closer) {
    all[std::this_thread::get_id()] = std::move(closer);
    changed.notify_all();
  }

  // Returns whether "thread" is waiting for "other", directly or through further threads.
  bool Needs(std::thread::id thread, std::thread::id other) const {
    std::vector<std::thread::id> needed{thread};
    for (size_t i = 0; i < needed.size(); ++i) {
      if (needed[i] == other) return true;
      const auto closer = all.find(needed[i]);
      if (closer == all.end()) continue;
      for (const std::thread::id awaited : closer->second.awaited) {
        if (std::ranges::find(needed, awaited) == needed.end()) needed.push_back(awaited);
      }
    }
    return false;
  }

  // Returns whether the calling thread can stop waiting: each thread that it has been waiting for
  // either has left the gate or is itself waiting for the calling thread.
  bool MayGoOn() const {
    const auto self = std::this_thread::get_id();
    return std::ranges::all_of(all.at(self).awaited, [&](auto one) { return Needs(one, self); });
  }
};

bool Gate::Enter() {
  const std::lock_guard lock(Closers::Get().mutex);
  if (!closed_) inside_.push_back(std::this_thread::get_id());
  return !closed_;
}

void Gate::Leave() {
  const auto self = std::this_thread::get_id();
  Closers& closers = Closers::Get();
  const std::lock_guard lock(closers.mutex);
  inside_.erase(std::ranges::find(inside_, self));
  if (closers.all.empty() || std::ranges::find(inside_, self) != inside_.end()) return;
  for (auto& [thread, closer] : closers.all) {
    if (closer.gate == this) std::erase(closer.awaited, self);
  }
  closers.changed.notify_all();
}

bool Gate::IsInside() const {
  const std::lock_guard lock(Closers::Get().mutex);
  return std::ranges::find(inside_, std::this_thread::get_id()) != inside_.end();
}

void Gate::Await(std::thread::id thread, const std::function<void()>& wait) {
  Closers& closers = Closers::Get();
  std::unique_lock lock(closers.mutex);
  closers.Add({nullptr, {thread}});
  lock.unlock();
  wait();
  lock.lock();
  closers.all.erase(std::this_thread::get_id());
}

bool Gate::AwaitLeave(std::thread::id thread, milliseconds limit) {
  Closers& closers = Closers::Get();
  std::unique_lock lock(closers.mutex);
  if (std::ranges::find(inside_, thread) == inside_.end()) return true;
  closers.Add({this, {thread}});
  const bool isOver =
      closers.changed.wait_for(lock, limit, [&] { return closed_ || closers.MayGoOn(); });
  closers.all.erase(std::this_thread::get_id());
  return isOver;
}

void Gate::Open() {
  const std::lock_guard lock(Closers::Get().mutex);
  closed_ = false;
}

bool Gate::Close() {
  Closers& closers = Closers::Get();
  std::unique_lock lock(closers.mutex);
  closed_ = true;
  closers.Add({this, inside_});
  closers.changed.wait(lock, [&] { return closers.MayGoOn(); });
  return closers.all.extract(std::this_thread::get_id()).mapped().awaited.empty();
}

}  // namespace base
