/*
 * Holds one embed's windows, layout and page, and turns them into frames. ProcessGlQueue moves
 * queued pictures into the windows, HasNewDrawRequest decides whether a frame is due, and Draw
 * paints the cells and afterwards applies a pending layout. Drawing, mouse input and visibility
 * share WindowInCell, which derives a cell's window from the layout, the page and the selected
 * window. A mouse press fixes the window that later moves and releases go to.
 */
#include "display/render_state.h"

#include <GLES2/gl2.h>

#include <algorithm>
#include <ranges>
#include <utility>
#include <vector>

#include "base/log.h"
#include "display/shared_surfaces.h"

namespace {

constexpr float kPageTurnStep = 5;  // degrees per draw
constexpr float kPageChangeAngle = 90;
constexpr float kPageTurnEnd = 180;

// Cells taller than this number of pixels are drawn one pixel larger. Otherwise, a dark line would
// remain at their edge.
constexpr int kTallCellHeight = 700;

void LogGlLimits() {
  const auto* version = reinterpret_cast<const char*>(glGetString(GL_SHADING_LANGUAGE_VERSION));
  GLint vectors = 0;
  glGetIntegerv(GL_MAX_FRAGMENT_UNIFORM_VECTORS, &vectors);
  // glGetString returns null on failure, which must not be passed to %s.
  base::pluginLog(base::kLogStart, "glsl version:%s", version ? version : "");
  base::pluginLog(base::kLogStart, "GL_MAX_FRAGMENT_UNIFORM_VECTORS:%d", vectors);
}

}  // namespace

GLES_STRUCT::GLES_STRUCT(const GLES_InitParam& initParam)
    : initParam(initParam), logoPath_(initParam.logoPath) {
  // -1 means "not set". Zero would be kOnCeiling, and the default mode of the mouse functions
  // would never be used.
  for (auto& mode : installModes_) mode = -1;
  windows_[selectedWindow_].SetSelected(true);
}

GLES_STRUCT::~GLES_STRUCT() {
  // The queue's callback uses isVisible_ and drawRequested_. These are declared after the queue
  // and therefore destroyed before it, so the queue is closed while they still exist.
  queue.Close();
}

void GLES_STRUCT::RecreateGlObjects(int newWidth, int newHeight) {
  // Destroy the old objects first. New objects can get the same OpenGL names, and would otherwise
  // be deleted together with the old ones.
  surfaces_.reset();
  motionFollower.DestroyMotionTracker();
  for (ParametricManagerV2& window : windows_) window.ForgetLostTextures();
  LogGlLimits();
  surfaces_ = std::make_unique<SharedSurfaces>(static_cast<float>(newWidth) / newHeight);
  motionFollower.CreateMotionTracker();
  Resize(newWidth, newHeight);
  // Must come after surfaces_ is created, because LoadLogo otherwise just stores the path. Here it
  // loads the picture again for the new context.
  LoadLogo(logoPath_);
}

void GLES_STRUCT::LoadLogo(const std::string& path) {
  logoPath_ = path;
  if (!surfaces_) return;
  RequestDraw();
  // Emptied first, so that an empty path or an unreadable file doesn't leave the previous picture
  // on the screen.
  surfaces_->logo = {};
  if (!logoPath_.empty()) {
    if (const auto image = LoadImageFile(logoPath_)) {
      surfaces_->logo.Load(image->width, image->height, GL_RGBA, image->rgba.data());
    }
  }
  // The windows are given the texture's name, so they must be told whenever the texture is
  // replaced.
  for (ParametricManagerV2& window : windows_) window.SetNoVideoTexture(surfaces_->logo.name());
}

SharedDistortion GLES_STRUCT::FindOrAddDistortionTable(const distortion_num* table, int count,
                                                       float rimRadius) {
  const auto isSame = [&](const SharedDistortion& known) {
    // "known" is null if the last user of the table has released it. This form of std::equal also
    // compares the lengths, so a table that is just the beginning of another one doesn't match.
    return known && known->rimRadius == rimRadius &&
           std::equal(known->samples.begin(), known->samples.end(), table, table + count,
                      [](auto& a, auto& b) { return a.x == b.x && a.y == b.y; });
  };
  // The lock covers both the search and the insertion. Otherwise, two threads with equal tables
  // could both find nothing and both add one.
  const std::lock_guard lock(distortionsMutex_);
  for (const auto& distortion : distortions_) {
    if (SharedDistortion known = distortion.lock(); isSame(known)) return known;
  }
  // The list holds weak pointers, so it doesn't keep tables alive. Expired entries are removed
  // when a new table is added.
  std::erase_if(distortions_, [](const auto& distortion) { return distortion.expired(); });
  auto distortion =
      std::make_shared<const DistortionTable>(DistortionTable{{table, table + count}, rimRadius});
  distortions_.push_back(distortion);
  return distortion;
}

void GLES_STRUCT::Resize(int newWidth, int newHeight) {
  constexpr int kMaxSize = 16384;  // larger than any screen
  RequestDraw();
  width_ = std::clamp(newWidth, 0, kMaxSize);
  height_ = std::clamp(newHeight, 0, kMaxSize);
  for (int cell = 0; cell < CurrentLayout().WindowCount(); ++cell) {
    const int window = WindowInCell(cell);
    if (window < 0) continue;
    const PixelRect rect = CurrentLayout().CellRect(cell);
    windows_[window].SetWindowWidthHeight(rect.width, rect.height);
  }
}

int GLES_STRUCT::WindowInCell(int cell) const {
  if (layout_ == kSingleLayout) return selectedWindow_;
  // In a layout of 9 windows, page 7 begins with window 63. Its second cell would be window 64,
  // which doesn't exist, so that cell is empty.
  const int window = page_ * WindowCountInLayout(layout_) + cell;
  return window < kWindowCount ? window : -1;
}

std::optional<PixelRect> GLES_STRUCT::WindowRect(int window) const {
  for (int cell = 0; cell < CurrentLayout().WindowCount(); ++cell) {
    if (WindowInCell(cell) == window) return CurrentLayout().CellRect(cell);
  }
  return std::nullopt;
}

int GLES_STRUCT::WindowAt(int x, int y) const {
  if (layout_ == kSingleLayout) return selectedWindow_;
  const int cell = CurrentLayout().CellAt(x, y);
  return cell < 0 ? -1 : WindowInCell(cell);
}

void GLES_STRUCT::SetSelectedWindow(int window) {
  RequestDraw();
  // Deselecting comes first. In the opposite order, selecting the window that is already selected
  // would leave it deselected.
  windows_[selectedWindow_].SetSelected(false);
  selectedWindow_ = window;
  windows_[window].SetSelected(true);
}

// "<=" is right: applications and web pages may also open video in the first window of the second
// page, although it is hidden.
bool GLES_STRUCT::CanOpenVideoIn(int window) const {
  // The pending layout counts too, because it takes effect only at the end of the next Draw. The
  // last test covers the windows behind a maximised one: with a previous layout of 4 windows and
  // page 2, the windows 8 to 11 pass, since dividing them by 4 gives 2.
  return IsValidWindow(window) &&
         (window <= WindowCountInLayout(layout_) ||
          window <= WindowCountInLayout(GetPendingSplitLayout()) || WindowRect(window) ||
          (layoutBeforeMaximizing_ >= 0 &&
           window / WindowCountInLayout(layoutBeforeMaximizing_) == page_));
}

void GLES_STRUCT::SetSplitLayout(int layout) {
  if (layout < 0 || layout >= kLayoutCount) return;
  pendingLayout_ = layout;
  RequestDraw();
}

void GLES_STRUCT::ToggleMaximisedWindow() {
  // Uses the pending layout rather than the current one, so two calls before the next Draw cancel
  // each other out. If there is no layout to return to, a single window stays as it is.
  if (GetPendingSplitLayout() != kSingleLayout) {
    layoutBeforeMaximizing_ = GetPendingSplitLayout();
    pendingLayout_ = kSingleLayout;
  } else if (layoutBeforeMaximizing_ >= 0) {
    pendingLayout_ = layoutBeforeMaximizing_;
    layoutBeforeMaximizing_ = -1;
  }
  RequestDraw();
}

bool GLES_STRUCT::HasPage(int page) const {
  // The division drops an incomplete last page. With 9 windows per page, 64 / 9 gives 7, so the
  // pages 0 to 6 are accepted.
  return page >= 0 && page < kWindowCount / WindowCountInLayout(layout_);
}

void GLES_STRUCT::SetPage(int page, bool animate) {
  if (!HasPage(page)) return;
  if (animate) {
    // page_ stays unchanged for now; DrawPageTurn replaces it halfway through the animation.
    pageTurn_ = {0, page > page_ ? 0 : 1, page};
  } else {
    page_ = page;
  }
  RequestDraw();
}

void GLES_STRUCT::SelectWindow(int window) {
  if (!IsValidWindow(window)) return;
  SetSelectedWindow(window);
  // The window is selected before this test. In the single layout it is then visible, because the
  // only cell shows the selected window, and page_ is kept.
  if (!WindowRect(window)) page_ = window / WindowCountInLayout(layout_);
}

EditableWindow GLES_STRUCT::FindWindow(int window) {
  if (!IsValidWindow(window)) return nullptr;
  return {&windows_[window], {this}};
}

void GLES_STRUCT::SetInstallMode(int mode, int window) {
  if (!IsValidWindow(window) || mode < 0 || mode > kOnWall2) return;
  installModes_[window] = mode;
  RequestDraw();
}

GLES_STRUCT::PointerTarget GLES_STRUCT::FindPointerTarget(int window) {
  auto view = FindWindow(window);
  const auto rect = view ? WindowRect(window) : std::nullopt;
  if (!rect) return {};
  // Resize sets the size only for windows that are visible at that moment. The page or layout may
  // have changed since, so the size is set again before the window interprets a position.
  view->SetWindowWidthHeight(rect->width, rect->height);
  // The caller now owns the pointer, so the redraw is requested after the caller has handled the
  // event.
  return {std::move(view), rect->left, rect->top};
}

int GLES_STRUCT::GetInstallModeOfPressedWindow(int defaultCameraInstallMode) const {
  // Callers must have found a target first, because pressedWindow_ can be -1, which isn't a valid
  // index.
  const int own = InstallMode(pressedWindow_);
  return own >= 0 ? own : defaultCameraInstallMode;
}

int GLES_STRUCT::MouseDown(int x, int y) {
  // Stored even if it is -1. Moves and releases after a press outside the windows then find no
  // target and are ignored.
  pressedWindow_ = WindowAt(x, y);
  if (const PointerTarget target = FindPointerTarget(pressedWindow_); target.view) {
    SetSelectedWindow(pressedWindow_);
    target.view->DoTapOrMouseDown(x - target.left, y - target.top);
    pressedSubView_ = target.view->PressedSubView();
    base::pluginLog(base::kLogDetail,
                    "mouse down ......mgn->mIndex:%d,mgn->mSelected:%d,srcindex=%d", pressedWindow_,
                    selectedWindow_, pressedSubView_);
  }
  return pressedWindow_;
}

void GLES_STRUCT::MouseMove(int x, int y, int defaultCameraInstallMode) {
  if (const PointerTarget target = FindPointerTarget(pressedWindow_); target.view) {
    target.view->DoTapOrMouseMove(x - target.left, y - target.top,
                                  GetInstallModeOfPressedWindow(defaultCameraInstallMode));
  }
}

void GLES_STRUCT::MouseUp(int x, int y, int defaultCameraInstallMode) {
  if (const PointerTarget target = FindPointerTarget(pressedWindow_); target.view) {
    target.view->DoTapOrMouseUp(x - target.left, y - target.top,
                                GetInstallModeOfPressedWindow(defaultCameraInstallMode));
  }
}

void GLES_STRUCT::MouseWheel(int delta, int x, int y) {
  // Unlike a drag, the wheel acts on the window under the pointer, not on the pressed one.
  if (const PointerTarget target = FindPointerTarget(WindowAt(x, y)); target.view) {
    target.view->DoTapOrMouseWheel(delta, x - target.left, y - target.top);
  }
}

// Uploads the queued pictures to the windows' textures. Uploading takes long, so a hidden window
// gets only one picture a second, for functions such as GLES_V2_GetTexture. When a hidden window
// becomes visible, it gets its newest picture immediately.
void GLES_STRUCT::ProcessGlQueue() {
  constexpr base::milliseconds kHiddenUploadInterval{1000};
  const auto now = base::Clock::now();
  // isWanted depends on the visibility, and the page or the selection may have changed since the
  // last Draw.
  UpdateWindowVisibility();
  const auto isWanted = [&](int window, const connection::Picture& picture) {
    // A picture without pixels means that the video was closed, which mustn't wait for the
    // interval. Motion following needs the pictures of hidden windows too.
    return isVisible_[window] || !picture.rgba || motionFollower.IsMotionFollowingEnabled(window) ||
           now >= nextHiddenUpload_[window];
  };
  const bool hasProcessed =
      queue.ProcessQueue(isWanted, [&](int window, const connection::Picture& picture) {
        ParametricManagerV2& view = windows_[window];
        // After closing, the time is set back to the clock's origin, so the first picture of the
        // next video is uploaded at once, even in a hidden window.
        nextHiddenUpload_[window] =
            picture.rgba ? now + kHiddenUploadInterval : base::Clock::time_point();
        if (!picture.rgba) {
          view.ClearPicture();
          motionFollower.ResetMotionTracking(window);
          return;
        }
        // The lens circle is in pixels of this picture, so it must change together with the
        // picture.
        if (const auto& [x, y, radius] = picture.lens; radius != 0 && !view.DualMode()) {
          view.SetFishEyeParameter(x, y, radius, 0, 0, 0, 0);
        }
        view.LoadTexture(picture.width, picture.height, picture.rgba.get());
        // Must follow LoadTexture, because the tracker examines the picture that the window holds.
        motionFollower.TrackMotionInNewPicture(window);
      });
  if (hasProcessed) RequestDraw();
}

bool GLES_STRUCT::HasNewDrawRequest() {
  const auto isMoving = [this](int cell) {
    const int window = WindowInCell(cell);
    return window >= 0 && windows_[window].NeedsContinuousRedraw();
  };
  // A pending layout counts as movement. The next Draw still paints the old layout and then
  // switches. The call after that returns true because of wasMoving_, and so the new layout gets
  // painted.
  const bool moving =
      pendingLayout_ >= 0 || pageTurn_.angle < kPageTurnEnd ||
      std::ranges::any_of(std::views::iota(0, CurrentLayout().WindowCount()), isMoving);
  const bool moved =
      // When a movement has just ended, its last step must still be drawn.
      std::exchange(wasMoving_, moving);
  // Cleared in a separate statement, because "||" would skip the exchange while something moves.
  // While the flag is set, RequestDraw doesn't call onDrawRequest.
  const bool requested = drawRequested_.exchange(false);
  return requested || moving || moved;
}

void GLES_STRUCT::Draw() {
  glViewport(0, 0, width_, height_);
  glClearColor(0, 0, 0, 1);
  glClear(GL_COLOR_BUFFER_BIT);

  glEnable(GL_SCISSOR_TEST);
  for (int cell = 0; cell < CurrentLayout().WindowCount(); ++cell) DrawCell(cell);
  glDisable(GL_SCISSOR_TEST);
  // DrawCell leaves the viewport at the last cell, but the turning page covers the whole embed.
  glViewport(0, 0, width_, height_);

  if (pageTurn_.angle < kPageTurnEnd) DrawPageTurn();

  if (pendingLayout_ >= 0) {
    layout_ = pendingLayout_;
    pendingLayout_ = -1;
    // The new layout may have fewer pages than the old layout.
    if (!HasPage(pageTurn_.targetPage)) pageTurn_.targetPage = -1;
    // An empty first cell means that the page doesn't exist in the new layout. After a change from
    // 4 to 9 windows on page 15, the first cell would be window 135. If window 61 is selected,
    // page 6 is shown instead.
    if (WindowInCell(0) < 0) page_ = selectedWindow_ / WindowCountInLayout(layout_);
  }
  UpdateWindowVisibility();
}

void GLES_STRUCT::UpdateWindowVisibility() {
  // Collected in a local array first. Clearing isVisible_ itself would let other threads briefly
  // see visible windows as hidden and skip a redraw.
  std::array<bool, kWindowCount> isVisible{};
  for (int cell = 0; cell < CurrentLayout().WindowCount(); ++cell) {
    if (const int window = WindowInCell(cell); window >= 0) isVisible[window] = true;
  }
  std::ranges::copy(isVisible, isVisible_.begin());
}

void GLES_STRUCT::DrawCell(int cell) {
  const int index = WindowInCell(cell);
  if (index < 0) return;
  const PixelRect rect = CurrentLayout().CellRect(cell);
  // In an embed 600 pixels high, a cell with top 0 and height 300 gets bottom 300, the upper half
  // in OpenGL's terms.
  const int bottom = height_ - rect.top - rect.height;  // OpenGL measures from the lower edge
  const int extra = rect.height > kTallCellHeight ? 1 : 0;
  glScissor(rect.left, bottom, rect.width, rect.height + extra);
  const Viewport viewport{rect.left, bottom, rect.width + extra, rect.height};
  glViewport(viewport.x, viewport.y, viewport.width, viewport.height);
  windows_[index].Draw(surfaces_->GetWindowSurfaces(), viewport);
}

// Draws one step of the animation that turns a page over. Copies the windows that have just been
// drawn and draws them again as a rotated page. Halfway through the animation, the windows of the
// new page replace those of the old page.
void GLES_STRUCT::DrawPageTurn() {
  // Four bytes per pixel. Such rows meet OpenGL's default alignment of 4, so glReadPixels adds no
  // padding.
  std::vector<uint8_t> snapshot(4 * width_ * height_);
  glReadPixels(0, 0, width_, height_, GL_RGBA, GL_UNSIGNED_BYTE, snapshot.data());
  glClear(GL_COLOR_BUFFER_BIT);
  // Advanced before drawing, so the steps run from 5 to 180 degrees and the last one shows the
  // page fully turned.
  pageTurn_.angle += kPageTurnStep;
  RotatePage& turningPage = surfaces_->turningPage;
  turningPage.ReSetBuffer(static_cast<float>(width_) / height_);
  turningPage.LoadTexture(width_, height_, GL_RGBA, snapshot.data());
  turningPage.SetXYAngle(0, pageTurn_.angle);
  turningPage.SetDirect(pageTurn_.direction);
  turningPage.DrawSelf(0);

  // Reached in the 18th step, after the old page was drawn at 90 degrees. Clearing targetPage
  // makes the change happen once, so the second half of the animation doesn't override a page
  // selected meanwhile.
  if (pageTurn_.targetPage >= 0 && pageTurn_.angle >= kPageChangeAngle) {
    page_ = pageTurn_.targetPage;
    pageTurn_.targetPage = -1;
  }
}
