/*
 * Keeps a process-wide list of the living render states, so that a plain pointer can be checked
 * before it is used. Registration and removal lock the list exclusively, while lookups share the
 * lock.
 */
#include "display/render_state_registry.h"

#include <algorithm>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "base/never_destroyed_singleton.h"

namespace {

struct AliveStates {
  std::shared_mutex mutex;
  std::vector<GLES_STRUCT*> states;  // guarded by mutex
};

AliveStates& GetAliveStates() {
  return base::NeverDestroyedSingleton<AliveStates>();
}

}  // namespace

RenderStateRegistration::RenderStateRegistration(GLES_STRUCT* state) : state_(state) {
  const std::lock_guard lock(GetAliveStates().mutex);
  GetAliveStates().states.push_back(state);
}

RenderStateRegistration::~RenderStateRegistration() {
  const std::lock_guard lock(GetAliveStates().mutex);
  std::erase(GetAliveStates().states, state_);
}

void RunIfAlive(GLES_STRUCT* state, const std::function<void(GLES_STRUCT&)>& function) {
  // Held during the call, so the state can't be unregistered meanwhile. The function must not
  // create or destroy a render state, which would deadlock.
  const std::shared_lock lock(GetAliveStates().mutex);
  if (std::ranges::count(GetAliveStates().states, state) > 0) function(*state);
}

GLES_STRUCT* NewestRenderState() {
  const std::shared_lock lock(GetAliveStates().mutex);
  return GetAliveStates().states.empty() ? nullptr : GetAliveStates().states.back();
}
