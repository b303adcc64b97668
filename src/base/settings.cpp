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
  auto& all = Undying<std::deque<Settings>>();  // threads may still read older ones
  const std::lock_guard lock(mutex);
  current = &all.emplace_back(std::move(settings));
}

}  // namespace base
