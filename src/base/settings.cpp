#include "base/settings.h"
#include "base/undying.h"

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
  return chosen ? *chosen : Undying<Settings>();
}

void SetSettings(Settings settings) {
  static std::mutex mutex;
  // Old settings are kept, because threads may still have references to them.
  auto& all = Undying<std::deque<Settings>>();
  const std::lock_guard lock(mutex);
  current = &all.emplace_back(std::move(settings));
}

}  // namespace base
