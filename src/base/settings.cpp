#include "base/settings.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <utility>

namespace base {
namespace {

std::atomic<const Settings*> current = nullptr;

}  // namespace

const Settings& settings() {
  static const auto& usual = *new Settings;  // threads outlive the static objects
  const Settings* chosen = current;
  return chosen ? *chosen : usual;
}

void SetSettings(Settings settings) {
  static std::mutex mutex;
  static auto& all = *new std::deque<Settings>;  // threads may still read older ones
  const std::lock_guard lock(mutex);
  current = &all.emplace_back(std::move(settings));
}

}  // namespace base
