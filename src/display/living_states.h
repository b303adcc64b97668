// Which render states there are, for connections and players that may outlive theirs.
#pragma once

#include <functional>

#include "display_api.h"

// From its beginning to its end the state counts as living.
class LivingState {
 public:
  explicit LivingState(GLES_STRUCT* state);
  ~LivingState();
  LivingState(const LivingState&) = delete;
  LivingState& operator=(const LivingState&) = delete;

 private:
  GLES_STRUCT* const state_;
};

// Uses the state if it lives; meanwhile it can't end. For any thread, but not inside another use.
void UseIfLiving(GLES_STRUCT* state, const std::function<void(GLES_STRUCT&)>& use);

// The one that was made last; null when there is none. For the main thread.
GLES_STRUCT* NewestState();
