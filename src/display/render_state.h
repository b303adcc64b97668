// What one embed draws with: its 64 windows, the surfaces that they share, and the split layout.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "connection/events.h"
#include "display/display_api.h"
#include "display/gl_queue.h"
#include "display/layouts.h"
#include "display/motion_follow.h"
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
  // Windows with the same lens share its curve.
  SharedDistortion ShareDistortion(const distortion_num* table, int count, float key);

  // --- From any thread.
  ParametricManagerV2& Window(int window) { return windows_[window]; }
  int InstallMode(int window) const { return installModes[window]; }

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

  GlQueue queue;  // from any thread
  MotionFollow motion;
  std::array<std::atomic<int>, kWindowCount> installModes;  // -1: not set
  const GLES_InitParam param;

 private:
  void DrawCell(int cell);
  void DrawPageTurn();

  std::unique_ptr<SharedSurfaces> surfaces_;
  std::array<ParametricManagerV2, kWindowCount> windows_;
  std::string logoPath_;
  std::vector<SharedDistortion> distortions_;
};

// The window of a render state, null when there is none: what every exported function asks first.
inline ParametricManagerV2* FindWindow(GLES_STRUCT* state, int window) {
  return state && window >= 0 && window < kWindowCount ? &state->Window(window) : nullptr;
}
