// What applications pass may be null, or a number that no window has.
#pragma once

#include <string>

#include "base/text_format.h"
#include "display/render_state.h"

using base::Text;

// For a caller who only asks.
inline const ParametricManagerV2* ReadWindow(GLES_STRUCT* state, int window) {
  return state && IsWindow(window) ? &state->Window(window) : nullptr;
}

// For one who may change it.
inline WindowInUse FindWindow(GLES_STRUCT* state, int window) {
  return state ? state->FindWindow(window) : nullptr;
}
