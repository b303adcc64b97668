// Everything that one embed needs to draw: its 64 windows, the surfaces that they share, and the
// split layout.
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
#include "display/motion_follower.h"
#include "display/render_state_registry.h"
#include "display/split_layouts.h"
#include "display_api.h"
#include "render/dual_lens/distortion.h"
#include "views/window.h"

class Delivery;
struct SharedSurfaces;

inline bool IsValidWindow(int window) {
  return window >= 0 && window < kWindowCount;
}

// How a window's camera is mounted. Both kOnWall and kOnWall2 mean a wall, but with a different
// view angle and a different cruise (an automatic movement of the view).
enum InstallMode { kOnCeiling, kOnWall, kOnWall2 };

// The deleter of EditableWindow. Deletes nothing, but requests a redraw, so that the changes to the
// window become visible.
struct RedrawOnRelease {
  GLES_STRUCT* state = nullptr;
  void operator()(ParametricManagerV2*) const;
};
// A pointer to a window that the caller may change. Destroying the pointer requests a redraw.
using EditableWindow = std::unique_ptr<ParametricManagerV2, RedrawOnRelease>;

// The render state of one embed. Unless a comment says otherwise, only the main thread may call its
// functions. ProcessGlQueue, Draw and GetSharedSurfaces need a GL context and must not be called
// before RecreateGlObjects. All other functions also work without a GL context.
struct GLES_STRUCT {
 public:
  explicit GLES_STRUCT(const GLES_InitParam& initParam = {});
  ~GLES_STRUCT();

  // Creates all GL objects in the current GL context. Must be called for the first context, and
  // again when a new context has replaced a lost one. "width" and "height" are the embed's size in
  // pixels.
  void RecreateGlObjects(int width, int height);
  void Resize(int width, int height);
  // Sets the picture file that windows without video show, or "" for no picture.
  void LoadLogo(const std::string& path);

  // To update the screen, call these three functions in this order.

  // Uploads the pictures and runs the tasks that other threads have queued.
  void ProcessGlQueue();
  // Returns true if the windows must be redrawn. Also clears the request, so the caller must then
  // call Draw.
  bool HasNewDrawRequest();
  void Draw();

  // --- Split layout, page and selection. Layouts, pages and windows that don't exist are ignored.

  // Changes the split layout at the end of the next redraw.
  void SetSplitLayout(int layout);
  // Shows only the selected window, or returns to the previous layout.
  void ToggleMaximisedWindow();
  // Shows a page. The last page is ignored if it has empty cells: only SelectWindow can show it.
  void SetPage(int page, bool animate);
  // Selects the window and shows the page that contains it.
  void SelectWindow(int window);

  int GetSplitLayoutIndex() const { return layout_; }
  int GetPendingSplitLayout() const { return pendingLayout_ >= 0 ? pendingLayout_ : layout_; }
  int CurrentPage() const { return page_; }
  int SelectedWindow() const { return selectedWindow_; }
  // Returns the sub-view in which the mouse button was last pressed, or -1 if it was pressed
  // outside the selectable sub-views.
  int PressedSubView() const { return pressedSubView_; }
  // Returns true if the page may open video in this window. This is true for all visible windows
  // and for those behind a maximised window. If the layout shows N windows, it is also true for the
  // windows 0 to N.
  bool CanOpenVideoIn(int window) const;
  // Returns the window's position and size in the embed, or nullopt if the window is hidden.
  std::optional<PixelRect> WindowRect(int window) const;
  int Width() const { return width_; }
  int Height() const { return height_; }

  // --- Mouse events. Positions are in pixels from the embed's upper left corner. A drag belongs to
  // the window in which it began. "defaultCameraInstallMode" is used if the window's install mode
  // isn't set.

  // Selects the window at this position and returns its number, or returns -1 if there is no
  // window.
  int MouseDown(int x, int y);
  void MouseMove(int x, int y, int defaultCameraInstallMode);
  void MouseUp(int x, int y, int defaultCameraInstallMode);
  void MouseWheel(int delta, int x, int y);

  SharedSurfaces& GetSharedSurfaces() { return *surfaces_; }

  // --- The functions below can be called from any thread.

  // Returns a window that the caller may change, or null if the window doesn't exist. Destroying
  // the returned pointer requests a redraw.
  EditableWindow FindWindow(int window);
  // Returns a window without requesting a redraw. The window must exist.
  ParametricManagerV2& GetWindow(int window) { return windows_[window]; }
  void SetInstallMode(int mode, int window);
  // Returns how the window's camera is mounted, or -1 if that hasn't been set.
  int InstallMode(int window) const { return installModes_[window]; }
  // Returns a distortion table with these values. Equal tables are stored only once, so windows
  // whose cameras have the same type of lens share a table.
  SharedDistortion FindOrAddDistortionTable(const distortion_num* table, int count,
                                            float rimRadius);
  void RequestDraw() {
    if (!drawRequested_.exchange(true) && onDrawRequest) onDrawRequest();
  }

  // Called on the thread that requests a redraw. Further requests don't call it again until the
  // main thread has handled the first one. Must be set before other threads use this object.
  std::function<void()> onDrawRequest;

  // Pictures and tasks from other threads. A new picture for a hidden window doesn't request a
  // redraw.
  GlQueue queue{[this](int window) {
    if (window < 0 || isVisible_[window]) RequestDraw();
  }};
  MotionFollower motionFollower{*this};
  const GLES_InitParam initParam;
  // The object that passes the connections' video to these windows, or null if there is none.
  std::atomic<const Delivery*> delivery = nullptr;

 private:
  // The window that receives a mouse event, and its position in the embed. "view" is null if the
  // window is hidden or doesn't exist.
  struct PointerTarget {
    EditableWindow view;
    int left = 0;
    int top = 0;
  };

  Layout CurrentLayout() const { return {layout_, width_, height_}; }
  bool HasPage(int page) const;  // also false for the last page if it has empty cells
  // Returns the window that a cell of the layout shows. Returns -1 if the cell is empty, which can
  // happen on the last page.
  int WindowInCell(int cell) const;
  // Returns the window at a position in the embed, or -1 if there is none.
  int WindowAt(int x, int y) const;
  PointerTarget FindPointerTarget(int window);
  int GetInstallModeOfPressedWindow(int defaultCameraInstallMode) const;
  void SetSelectedWindow(int window);
  void UpdateWindowVisibility();
  void DrawCell(int cell);
  void DrawPageTurn();

  int width_ = 0;
  int height_ = 0;
  int layout_ = 1;
  int pendingLayout_ = -1;
  int layoutBeforeMaximizing_ = -1;  // the layout to return to from a maximised window, or -1
  int page_ = 0;
  int selectedWindow_ = 0;
  int pressedWindow_ = -1;  // the window in which the mouse button was last pressed
  int pressedSubView_ = 0;

  // The animation that turns a page over. It takes 36 frames.
  struct {
    float angle = 360;
    int direction = 0;
    int targetPage = -1;
  } pageTurn_;

  std::unique_ptr<SharedSurfaces> surfaces_;  // null until there is a GL context
  std::array<ParametricManagerV2, kWindowCount> windows_;
  std::array<std::atomic<int>, kWindowCount> installModes_;
  std::string logoPath_;

  std::mutex distortionsMutex_;
  std::vector<std::weak_ptr<const DistortionTable>> distortions_;  // guarded by distortionsMutex_

  // Whether each window is visible. Other threads read this when they queue a picture.
  std::array<std::atomic<bool>, kWindowCount> isVisible_{};
  std::array<base::Clock::time_point, kWindowCount> nextHiddenUpload_{};
  std::atomic<bool> drawRequested_{true};
  bool wasMoving_ = false;  // whether anything was moving in the previous frame

  // This must remain the last member, so that the render state is unregistered before any other
  // member is destroyed.
  const RenderStateRegistration registration_{this};
};

inline void RedrawOnRelease::operator()(ParametricManagerV2*) const {
  state->RequestDraw();
}
