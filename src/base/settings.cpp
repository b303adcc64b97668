#include "base/settings.h"

#include <utility>

namespace base {
namespace {

Settings& Current() {
  static Settings& current = *new Settings;  // threads in the background outlive static objects
  return current;
}

}  // namespace

const Settings& settings() {
  return Current();
}

void SetSettings(Settings settings) {
  Current() = std::move(settings);
}

}  // namespace base
