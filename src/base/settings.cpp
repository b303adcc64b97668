#include "base/settings.h"
#include "base/never_destroyed_singleton.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <utility>

namespace base {
namespace {

std::atomic<const Settings*> current = nullptr;

}  // namespace

const Settings& settings() {
  const Settings* chosen = current;
  return chosen ? *chosen : NeverDestroyedSingleton<Settings>();
}

void SetSettings(Settings settings) {
  static std::mutex mutex;
  // Never delete old settings, because other threads may still have references to them.
  auto& all = NeverDestroyedSingleton<std::deque<Settings>>();
  const std::lock_guard lock(mutex);
  current = &all.emplace_back(std::move(settings));
}

}  // namespace base
