#include "base/gate.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>

#include "base/never_destroyed_singleton.h"

namespace base {

// All threads that are waiting for callbacks or for another thread. All gates share this list and
// use it to detect deadlocks.
struct Gate::WaitingThreads {
  struct Waiter {
    const Gate* gate;  // null if the thread isn't waiting for callbacks
    // The threads that the waiting thread is waiting for. If "gate" is set, each thread is removed
    // when it has returned from the gate's callbacks.
    std::vector<std::thread::id> awaitedThreads;
  };

  std::mutex mutex;  // shared by all gates
  std::condition_variable changed;
  // Guarded by mutex:
  std::map<std::thread::id, Waiter> all;  // the key is the waiting thread

  static WaitingThreads& Get() { return NeverDestroyedSingleton<WaitingThreads>(); }

  void Add(Waiter waiter) {
    all[std::this_thread::get_id()] = std::move(waiter);
    changed.notify_all();
  }

  // Returns whether "thread" is waiting for "other", directly or through a chain of waiting
  // threads. Also returns true if both are the same thread.
  bool MustWaitFor(std::thread::id thread, std::thread::id other) const {
    std::vector<std::thread::id> chain{thread};
    for (size_t i = 0; i < chain.size(); ++i) {
      if (chain[i] == other) return true;
      const auto waiter = all.find(chain[i]);
      if (waiter == all.end()) continue;
      for (const std::thread::id awaited : waiter->second.awaitedThreads) {
        if (std::ranges::find(chain, awaited) == chain.end()) chain.push_back(awaited);
      }
    }
    return false;
  }

  // Returns whether the calling thread can stop waiting: every thread that it is waiting for has
  // finished, or is itself waiting for the calling thread.
  bool CanContinue() const {
    const auto self = std::this_thread::get_id();
    return std::ranges::all_of(all.at(self).awaitedThreads,
                               [&](auto one) { return MustWaitFor(one, self); });
  }
};

bool Gate::TryBeginCallback() {
  const std::lock_guard lock(WaitingThreads::Get().mutex);
  if (!closed_) threadsInside_.push_back(std::this_thread::get_id());
  return !closed_;
}

void Gate::EndCallback() {
  const auto self = std::this_thread::get_id();
  WaitingThreads& waitingThreads = WaitingThreads::Get();
  const std::lock_guard lock(waitingThreads.mutex);
  threadsInside_.erase(std::ranges::find(threadsInside_, self));
  if (waitingThreads.all.empty() || std::ranges::find(threadsInside_, self) != threadsInside_.end())
    return;
  for (auto& [thread, waiter] : waitingThreads.all) {
    if (waiter.gate == this) std::erase(waiter.awaitedThreads, self);
  }
  waitingThreads.changed.notify_all();
}

bool Gate::IsCurrentThreadInCallback() const {
  const std::lock_guard lock(WaitingThreads::Get().mutex);
  return std::ranges::find(threadsInside_, std::this_thread::get_id()) != threadsInside_.end();
}

void Gate::WaitFromCallback(std::thread::id thread, const std::function<void()>& wait) {
  WaitingThreads& waitingThreads = WaitingThreads::Get();
  std::unique_lock lock(waitingThreads.mutex);
  waitingThreads.Add({nullptr, {thread}});
  lock.unlock();
  wait();
  lock.lock();
  waitingThreads.all.erase(std::this_thread::get_id());
}

bool Gate::WaitForCallbacksOfThread(std::thread::id thread, milliseconds timeout) {
  WaitingThreads& waitingThreads = WaitingThreads::Get();
  std::unique_lock lock(waitingThreads.mutex);
  if (std::ranges::find(threadsInside_, thread) == threadsInside_.end()) return true;
  waitingThreads.Add({this, {thread}});
  const bool hasLeft = waitingThreads.changed.wait_for(
      lock, timeout, [&] { return closed_ || waitingThreads.CanContinue(); });
  waitingThreads.all.erase(std::this_thread::get_id());
  return hasLeft;
}

void Gate::Open() {
  const std::lock_guard lock(WaitingThreads::Get().mutex);
  closed_ = false;
}

bool Gate::CloseAndWaitForCallbacks() {
  WaitingThreads& waitingThreads = WaitingThreads::Get();
  std::unique_lock lock(waitingThreads.mutex);
  closed_ = true;
  waitingThreads.Add({this, threadsInside_});
  waitingThreads.changed.wait(lock, [&] { return waitingThreads.CanContinue(); });
  return waitingThreads.all.extract(std::this_thread::get_id()).mapped().awaitedThreads.empty();
}

}  // namespace base
