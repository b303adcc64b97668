// Keeps track of the render states that exist. Connections and file players can exist longer than
// the render state whose windows show their pictures, so they use RunIfAlive to access it.
#pragma once

#include <functional>

#include "display_api.h"

// A render state is registered as long as this object exists.
class RenderStateRegistration {
 public:
  explicit RenderStateRegistration(GLES_STRUCT* state);
  ~RenderStateRegistration();
  RenderStateRegistration(const RenderStateRegistration&) = delete;
  RenderStateRegistration& operator=(const RenderStateRegistration&) = delete;

 private:
  GLES_STRUCT* const state_;
};

// Calls "function" if the render state still exists. The render state can't be destroyed during
// this call. Can be called from any thread, but not from inside "function".
void RunIfAlive(GLES_STRUCT* state, const std::function<void(GLES_STRUCT&)>& function);

// Returns the render state that was created last, or null if there is none. Only the main thread
// may call this function. On other threads, the result could be destroyed while it is in use.
GLES_STRUCT* NewestRenderState();
