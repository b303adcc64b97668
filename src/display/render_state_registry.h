// Keeps track of the render states that exist. Connections and file players can exist longer than
// the render state that they show their pictures in, so they check here before they use it.
#pragma once

#include <functional>

#include "display_api.h"

// Registers a render state as long as this object exists.
class RenderStateRegistration {
 public:
  explicit RenderStateRegistration(GLES_STRUCT* state);
  ~RenderStateRegistration();
  RenderStateRegistration(const RenderStateRegistration&) = delete;
  RenderStateRegistration& operator=(const RenderStateRegistration&) = delete;

 private:
  GLES_STRUCT* const state_;
};

// Calls the function with the render state if the render state still exists. It can't be destroyed
// during the call. Any thread may call this, but not from inside such a function.
void RunIfAlive(GLES_STRUCT* state, const std::function<void(GLES_STRUCT&)>& function);

// Returns the render state that was created last, or null if there is none. Only the main thread
// may call this, because it destroys the render states.
GLES_STRUCT* NewestRenderState();
