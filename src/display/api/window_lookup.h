// Finds the window that an application has passed to an exported function. Both functions return
// null if the application has passed a null pointer or the number of a window that doesn't exist.
#pragma once

#include <string>

#include "base/text_format.h"
#include "display/render_state.h"

using base::TextOrEmpty;

// Returns a window for read-only access, or null if it doesn't exist.
inline const ParametricManagerV2* FindWindowForReading(GLES_STRUCT* state, int window) {
  return state && IsValidWindow(window) ? &state->GetWindow(window) : nullptr;
}

// Returns a window that the caller may change, or null if it doesn't exist. Destroying the returned
// pointer requests a redraw.
inline EditableWindow FindWindow(GLES_STRUCT* state, int window) {
  return state ? state->FindWindow(window) : nullptr;
}
