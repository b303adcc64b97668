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

class Delivery;
struct SharedSurfaces;

inline bool IsWindow(int window) {
  return window >= 0 && window < kWindowCount;
}

// How a window's camera is mounted. The two on a wall have other view angles and cruises.
enum InstallMode { kOnCeiling, kOnWall, kOnWall2 };

// A window in the hands of a caller who may change it: it is drawn anew once he lets go of it.
struct DrawAnew {
  GLES_STRUCT* state = nullptr;
  void operator()(ParametricManagerV2*) const;
};
using WindowInUse = std::unique_ptr<ParametricManagerV2, DrawAnew>;

// Main thread only, but for what its comments give to other threads. It needs a GL context for
// drawing alone: everything else can be asked of it before there is one.
struct GLES_STRUCT {
 public:
  explicit GLES_STRUCT(const GLES_InitParam& param = {});
  ~GLES_STRUCT();

  // A new GL context is current: makes what lives in it. What lived in the one before is gone.
  void RestoreContext(int width, int height);
  void Resize(int width, int height);
  void LoadLogo(const std::string& path);  // "" for none

  // A paint: takes what other threads have queued, asks once whether the next draw may look different
  // from the last one, and draws.
  void HandleQueue();
  bool NeedsDraw();
  void Draw();

  // --- Split layout, page and selection. What isn't there is ignored.
  void SetSplitMode(int layout);  // from the end of the next draw on
  void MouseDblClick();           // the selected window alone, or the layout before again
  void SetPage(int page, bool animate);
  void SetSelected(int window);  // and shows its page

  int SplitMode() const { return layout_; }
  int UpcomingLayout() const { return pendingLayout_ >= 0 ? pendingLayout_ : layout_; }
  int Page() const { return page_; }
  int Selected() const { return selected_; }
  int SelectedSubView() const { return selectedSubView_; }  // hit by the last press, -1 for none
  // Pages may open video in a window one above the layout's last, and in any that is to be seen: a
  // maximised one, those that were beside it, or one of a later page.
  bool TakesVideo(int window) const;
  // The part of the view that a window has; null when it isn't shown.
  std::optional<PixelRect> WindowRect(int window) const;
  int Width() const { return width_; }
  int Height() const { return height_; }

  // --- Pointer, in pixels from the view's upper left corner. A drag stays with its window.
  // installMode: for windows that have none of their own.
  int MouseDown(int x, int y);  // the window there, which is selected; -1 for none
  void MouseMove(int x, int y, int installMode);
  void MouseUp(int x, int y, int installMode);
  void MouseWheel(int delta, int x, int y);

  SharedSurfaces& Surfaces() { return *surfaces_; }

  // --- From any thread.
  WindowInUse FindWindow(int window);  // null when there is none
  ParametricManagerV2& Window(int window) { return windows_[window]; }
  void SetInstallMode(int mode, int window);
  int InstallMode(int window) const { return installModes_[window]; }  // -1: not set
  // Windows with the same lens share its curve.
  SharedDistortion ShareDistortion(const distortion_num* table, int count, float key);
  void RequestDraw() {
    if (!drawRequested_.exchange(true) && onDrawRequest) onDrawRequest();
  }

  // Called once for all that is to be drawn, on the thread that asks for it first. Set before other
  // threads know of the windows.
  std::function<void()> onDrawRequest;

  // From any thread. Pictures for windows out of sight wait for the next draw.
  GlQueue queue{[this](int window) {
    if (window < 0 || isSeen_[window]) RequestDraw();
  }};
  MotionFollow motion{*this};
  const GLES_InitParam param;
  std::atomic<const Delivery*> delivery = nullptr;  // whose video it shows

 private:
  // The pressed window with the place that it has in the view; null when it isn't shown any more.
  struct Target {
    WindowInUse view;
    int left = 0;
    int top = 0;
  };

  Layout CurrentLayout() const { return {layout_, width_, height_}; }
  bool HasPage(int page) const;
  // The window shown in a cell, -1 for none: the last page may not be full.
  int WindowInCell(int cell) const;
  int WindowAt(int x, int y) const;  // -1 for none
  Target Aim(int window);
  int InstallModeOr(int installMode) const;
  void Select(int window);
  void NoteSeenWindows();
  void DrawCell(int cell);
  void DrawPageTurn();

  int width_ = 0;
  int height_ = 0;
  int layout_ = 1;
  int pendingLayout_ = -1;
  int savedLayout_ = -1;  // where a maximised window came from
  int page_ = 0;
  int selected_ = 0;
  int pressed_ = -1;  // by the mouse
  int selectedSubView_ = 0;

  // A page turns in 36 draws.
  struct {
    float angle = 360;
    int direction = 0;
    int target = -1;
  } pageTurn_;

  std::unique_ptr<SharedSurfaces> surfaces_;  // with a GL context
  std::array<ParametricManagerV2, kWindowCount> windows_;
  std::array<std::atomic<int>, kWindowCount> installModes_;
  std::string logoPath_;

  std::mutex distortionsMutex_;
  std::vector<std::weak_ptr<const DistortionTable>> distortions_;  // guarded by distortionsMutex_

  std::array<std::atomic<bool>, kWindowCount> isSeen_{};  // from the last draw on
  std::array<base::Clock::time_point, kWindowCount> nextUnseenPicture_{};
  std::atomic<bool> drawRequested_{true};
  bool moving_ = false;  // at the last question

  const LivingState living_{this};  // made last, ends first
};

inline void DrawAnew::operator()(ParametricManagerV2*) const {
  state->RequestDraw();
}
