/*
 * Keeps one list of render states for the whole process. LivingState adds its state when
 * constructed and erases it when destroyed. UseIfLiving holds the shared lock while its callback
 * runs, so a LivingState destructor, which needs the exclusive lock, waits for it.
 */
#include "display/living_states.h"

#include <algorithm>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "base/undying.h"

namespace {

struct States {
  std::shared_mutex mutex;
  std::vector<GLES_STRUCT*> living;  // guarded by mutex
};

States& TheStates() {
  return base::Undying<States>();
}

}  // namespace

LivingState::LivingState(GLES_STRUCT* state) : state_(state) {
  const std::lock_guard lock(TheStates().mutex);
  TheStates().living.push_back(state);
}

LivingState::~LivingState() {
  const std::lock_guard lock(TheStates().mutex);
  std::erase(TheStates().living, state_);
}

void UseIfLiving(GLES_STRUCT* state, const std::function<void(GLES_STRUCT&)>& use) {
  const std::shared_lock lock(TheStates().mutex);
  // The pointer is only compared until it is found, so a stale one isn't dereferenced.
  if (std::ranges::count(TheStates().living, state) > 0) use(*state);
}

GLES_STRUCT* NewestState() {
  const std::shared_lock lock(TheStates().mutex);
  return TheStates().living.empty() ? nullptr : TheStates().living.back();
}
