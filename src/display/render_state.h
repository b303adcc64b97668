// What one embed draws with: its 64 windows, the surfaces that they share, and the split layout.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "connection/events.h"
#include "display/gl_queue.h"
#include "display/living_states.h"
#include "display/motion_follow.h"
#include "display/split_layouts.h"
#include "display_api.h"
#include "render/dual_lens/distortion.h"
#include "views/window.h"

struct SharedSurfaces;

// Main thread only, but for what its comments give to other threads.
struct GLES_STRUCT {
  GLES_STRUCT(int width, int height, const GLES_InitParam& param);
  ~GLES_STRUCT();

  // The old GL context is gone with all that was in it, and a new one is current.
  void RestoreContext(int width, int height);
  void Resize(int width, int height);
  void Draw();
  // Whether the next draw may look different from the last one. For one question a paint.
  bool NeedsDraw();

  // --- Layout. A new one is taken at the end of the next draw.
  Layout CurrentLayout() const { return {layout, width, height}; }
  int UpcomingLayout() const { return pendingLayout >= 0 ? pendingLayout : layout; }
  // The window shown in a cell, -1 for none: the last page may not be full.
  int WindowInCell(int cell) const;
  // The part of the view that a window has; null when it isn't shown.
  std::optional<PixelRect> WindowRect(int window) const;
  int WindowAt(int x, int y) const;  // -1 for none
  void Select(int window);

  void LoadLogo(const char* path);
  SharedSurfaces& Surfaces() { return *surfaces_; }

  // --- From any thread.
  // Windows with the same lens share its curve.
  SharedDistortion ShareDistortion(const distortion_num* table, int count, float key);
  ParametricManagerV2& Window(int window) { return windows_[window]; }
  void RequestDraw() {
    if (!drawRequested_.exchange(true) && onDrawRequest) onDrawRequest();
  }
  int InstallMode(int window) const { return installModes[window]; }

  // Called once for all that is to be drawn, on the thread that asks for it first. Set before other
  // threads know of the windows.
  std::function<void()> onDrawRequest;

  int width;
  int height;
  int layout = 1;
  int pendingLayout = -1;
  int savedLayout = -1;  // where a maximised window came from
  int page = 0;
  int selectedWindow = 0;
  int pressedWindow = -1;   // by the mouse
  int selectedSubView = 0;  // of the pressed window

  // A page turns in 36 draws.
  struct {
    float angle = 360;
    int direction = 0;
    int target = -1;
  } pageTurn;

  GlQueue queue{[this] { RequestDraw(); }};  // from any thread
  MotionFollow motion;
  std::array<std::atomic<int>, kWindowCount> installModes;  // -1: not set
  const GLES_InitParam param;

 private:
  void DrawCell(int cell);
  void DrawPageTurn();

  std::unique_ptr<SharedSurfaces> surfaces_;
  std::array<ParametricManagerV2, kWindowCount> windows_;
  std::string logoPath_;

  std::mutex distortionsMutex_;
  std::vector<SharedDistortion> distortions_;  // guarded by distortionsMutex_

  std::atomic<bool> drawRequested_{true};
  bool moving_ = false;  // at the last question

  const LivingState living_{this};  // made last, ends first
};

// For a caller who only asks; null when there is none.
inline const ParametricManagerV2* ReadWindow(GLES_STRUCT* state, int window) {
  if (!state || window < 0 || window >= kWindowCount) return nullptr;
  return &state->Window(window);
}

// A window in the hands of a caller who may change it: it is drawn anew once he lets go of it.
struct DrawAnew {
  GLES_STRUCT* state = nullptr;
  void operator()(ParametricManagerV2*) const { state->RequestDraw(); }
};
using WindowInUse = std::unique_ptr<ParametricManagerV2, DrawAnew>;

// Null when there is none.
inline WindowInUse FindWindow(GLES_STRUCT* state, int window) {
  if (!ReadWindow(state, window)) return nullptr;
  return {&state->Window(window), {state}};
}
