// What applications pass may be null, or a number that no window has.
#pragma once

#include <string>

#include "display/render_state.h"

inline std::string Text(const char* text) {
  return text ? text : "";
}

// For a caller who only asks.
inline const ParametricManagerV2* ReadWindow(GLES_STRUCT* state, int window) {
  return state && IsWindow(window) ? &state->Window(window) : nullptr;
}

// For one who may change it.
inline WindowInUse FindWindow(GLES_STRUCT* state, int window) {
  return state ? state->FindWindow(window) : nullptr;
}
