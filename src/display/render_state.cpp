#include "display/render_state.h"

#include <GLES2/gl2.h>

#include <algorithm>
#include <ranges>
#include <utility>
#include <vector>

#include "base/log.h"
#include "display/shared_surfaces.h"

namespace {

constexpr float kTurnStep = 5;  // degrees per draw
constexpr float kTurnPageChanges = 90;
constexpr float kTurnEnd = 180;

// Cells taller than this number of pixels are drawn one pixel larger. Otherwise, a dark line would
// remain at their edge.
constexpr int kTallCell = 700;

void LogGlLimits() {
  const auto* version = reinterpret_cast<const char*>(glGetString(GL_SHADING_LANGUAGE_VERSION));
  GLint vectors = 0;
  glGetIntegerv(GL_MAX_FRAGMENT_UNIFORM_VECTORS, &vectors);
  base::pluginLog(base::kLogStart, "glsl version:%s", version ? version : "");
  base::pluginLog(base::kLogStart, "GL_MAX_FRAGMENT_UNIFORM_VECTORS:%d", vectors);
}

}  // namespace

GLES_STRUCT::GLES_STRUCT(const GLES_InitParam& param) : param(param), logoPath_(param.logoPath) {
  for (auto& mode : installModes_) mode = -1;
  windows_[selected_].SetSelected(true);
}

GLES_STRUCT::~GLES_STRUCT() {
  queue.Close();
}

void GLES_STRUCT::RestoreContext(int newWidth, int newHeight) {
  // Destroy the objects of the old context before creating new ones. The new context may use the
  // same names again, so a later destruction would delete new objects.
  surfaces_.reset();
  motion.ForgetContext();
  for (ParametricManagerV2& window : windows_) window.ForgetTextures();
  LogGlLimits();
  surfaces_ = std::make_unique<SharedSurfaces>(static_cast<float>(newWidth) / newHeight);
  motion.RestoreContext();
  Resize(newWidth, newHeight);
  LoadLogo(logoPath_);
}

void GLES_STRUCT::LoadLogo(const std::string& path) {
  logoPath_ = path;
  if (!surfaces_) return;
  RequestDraw();
  surfaces_->logo = {};
  if (!logoPath_.empty()) {
    if (const auto image = LoadImageFile(logoPath_)) {
      surfaces_->logo.Load(image->width, image->height, GL_RGBA, image->rgba.data());
    }
  }
  for (ParametricManagerV2& window : windows_) window.SetNoVideoTexture(surfaces_->logo.name());
}

SharedDistortion GLES_STRUCT::ShareDistortion(const distortion_num* table, int count, float key) {
  const auto same = [&](const SharedDistortion& known) {
    return known && known->key == key &&
           std::equal(known->samples.begin(), known->samples.end(), table, table + count,
                      [](auto& a, auto& b) { return a.x == b.x && a.y == b.y; });
  };
  const std::lock_guard lock(distortionsMutex_);
  for (const auto& distortion : distortions_) {
    if (SharedDistortion known = distortion.lock(); same(known)) return known;
  }
  std::erase_if(distortions_, [](const auto& distortion) { return distortion.expired(); });
  auto distortion =
      std::make_shared<const DistortionTable>(DistortionTable{{table, table + count}, key});
  distortions_.push_back(distortion);
  return distortion;
}

void GLES_STRUCT::Resize(int newWidth, int newHeight) {
  constexpr int kLargest = 16384;  // no OpenGL surface is larger
  RequestDraw();
  width_ = std::clamp(newWidth, 0, kLargest);
  height_ = std::clamp(newHeight, 0, kLargest);
  for (int cell = 0; cell < CurrentLayout().WindowCount(); ++cell) {
    const int window = WindowInCell(cell);
    if (window < 0) continue;
    const PixelRect rect = CurrentLayout().Cell(cell);
    windows_[window].SetWindowWidthHeight(rect.width, rect.height);
  }
}

int GLES_STRUCT::WindowInCell(int cell) const {
  if (layout_ == kSingleLayout) return selected_;
  const int window = page_ * WindowsInLayout(layout_) + cell;
  return window < kWindowCount ? window : -1;
}

std::optional<PixelRect> GLES_STRUCT::WindowRect(int window) const {
  for (int cell = 0; cell < CurrentLayout().WindowCount(); ++cell) {
    if (WindowInCell(cell) == window) return CurrentLayout().Cell(cell);
  }
  return std::nullopt;
}

int GLES_STRUCT::WindowAt(int x, int y) const {
  if (layout_ == kSingleLayout) return selected_;
  const int cell = CurrentLayout().CellAt(x, y);
  return cell < 0 ? -1 : WindowInCell(cell);
}

void GLES_STRUCT::Select(int window) {
  RequestDraw();
  windows_[selected_].SetSelected(false);
  selected_ = window;
  windows_[window].SetSelected(true);
}

bool GLES_STRUCT::TakesVideo(int window) const {
  return IsWindow(window) &&
         (window <= WindowsInLayout(layout_) || window <= WindowsInLayout(UpcomingLayout()) ||
          WindowRect(window) ||
          (savedLayout_ >= 0 && window / WindowsInLayout(savedLayout_) == page_));
}

void GLES_STRUCT::SetSplitMode(int layout) {
  if (layout < 0 || layout >= kLayoutCount) return;
  pendingLayout_ = layout;
  RequestDraw();
}

void GLES_STRUCT::MouseDblClick() {
  if (UpcomingLayout() != kSingleLayout) {
    savedLayout_ = UpcomingLayout();
    pendingLayout_ = kSingleLayout;
  } else if (savedLayout_ >= 0) {
    pendingLayout_ = savedLayout_;
    savedLayout_ = -1;
  }
  RequestDraw();
}

bool GLES_STRUCT::HasPage(int page) const {
  return page >= 0 && page < kWindowCount / WindowsInLayout(layout_);
}

void GLES_STRUCT::SetPage(int page, bool animate) {
  if (!HasPage(page)) return;
  if (animate) {
    pageTurn_ = {0, page > page_ ? 0 : 1, page};
  } else {
    page_ = page;
  }
  RequestDraw();
}

void GLES_STRUCT::SetSelected(int window) {
  if (!IsWindow(window)) return;
  Select(window);
  if (!WindowRect(window)) page_ = window / WindowsInLayout(layout_);
}

WindowInUse GLES_STRUCT::FindWindow(int window) {
  if (!IsWindow(window)) return nullptr;
  return {&windows_[window], {this}};
}

void GLES_STRUCT::SetInstallMode(int mode, int window) {
  if (!IsWindow(window) || mode < 0 || mode > kOnWall2) return;
  installModes_[window] = mode;
  RequestDraw();
}

GLES_STRUCT::Target GLES_STRUCT::Aim(int window) {
  auto view = FindWindow(window);
  const auto rect = view ? WindowRect(window) : std::nullopt;
  if (!rect) return {};
  view->SetWindowWidthHeight(rect->width, rect->height);
  return {std::move(view), rect->left, rect->top};
}

int GLES_STRUCT::InstallModeOr(int installMode) const {
  const int own = InstallMode(pressed_);
  return own >= 0 ? own : installMode;
}

int GLES_STRUCT::MouseDown(int x, int y) {
  pressed_ = WindowAt(x, y);
  if (const Target target = Aim(pressed_); target.view) {
    Select(pressed_);
    target.view->DoTapOrMouseDown(x - target.left, y - target.top);
    selectedSubView_ = target.view->PressedSubView();
    base::pluginLog(base::kLogDetail,
                    "mouse down ......mgn->mIndex:%d,mgn->mSelected:%d,srcindex=%d", pressed_,
                    selected_, selectedSubView_);
  }
  return pressed_;
}

void GLES_STRUCT::MouseMove(int x, int y, int installMode) {
  if (const Target target = Aim(pressed_); target.view) {
    target.view->DoTapOrMouseMove(x - target.left, y - target.top, InstallModeOr(installMode));
  }
}

void GLES_STRUCT::MouseUp(int x, int y, int installMode) {
  if (const Target target = Aim(pressed_); target.view) {
    target.view->DoTapOrMouseUp(x - target.left, y - target.top, InstallModeOr(installMode));
  }
}

void GLES_STRUCT::MouseWheel(int delta, int x, int y) {
  if (const Target target = Aim(WindowAt(x, y)); target.view) {
    target.view->DoTapOrMouseWheel(delta, x - target.left, y - target.top);
  }
}

// Uploads the queued pictures to the windows' textures. Uploading takes long, so a hidden window
// gets only one picture a second, for functions such as GLES_V2_GetTexture. When a hidden window
// becomes visible, it gets its newest picture immediately.
void GLES_STRUCT::HandleQueue() {
  constexpr base::milliseconds kUnseenPictures{1000};
  const auto now = base::Clock::now();
  NoteSeenWindows();
  const auto isWanted = [&](int window, const connection::Picture& picture) {
    return isSeen_[window] || !picture.rgba || motion.IsEnabled(window) ||
           now >= nextUnseenPicture_[window];
  };
  const bool busy = queue.Drain(isWanted, [&](int window, const connection::Picture& picture) {
    ParametricManagerV2& view = windows_[window];
    nextUnseenPicture_[window] = picture.rgba ? now + kUnseenPictures : base::Clock::time_point();
    if (!picture.rgba) {
      view.ClearPicture();
      motion.OnClosed(window);
      return;
    }
    // The lens circle is in pixels of this picture, so it must change together with the picture.
    if (const auto& [x, y, radius] = picture.lens; radius != 0 && !view.DualMode()) {
      view.SetFishEyeParameter(x, y, radius, 0, 0, 0, 0);
    }
    view.LoadTexture(picture.width, picture.height, picture.rgba.get());
    motion.OnPicture(window);
  });
  if (busy) RequestDraw();
}

bool GLES_STRUCT::NeedsDraw() {
  const auto moves = [this](int cell) {
    const int window = WindowInCell(cell);
    return window >= 0 && windows_[window].IsMoving();
  };
  const bool moving =
      pendingLayout_ >= 0 || pageTurn_.angle < kTurnEnd ||
      std::ranges::any_of(std::views::iota(0, CurrentLayout().WindowCount()), moves);
  const bool moved = std::exchange(moving_, moving);  // the end of a movement needs one more draw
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
  glViewport(0, 0, width_, height_);

  if (pageTurn_.angle < kTurnEnd) DrawPageTurn();

  if (pendingLayout_ >= 0) {
    layout_ = pendingLayout_;
    pendingLayout_ = -1;
    // The new layout may have fewer pages than the old layout.
    if (!HasPage(pageTurn_.target)) pageTurn_.target = -1;
    if (WindowInCell(0) < 0) page_ = selected_ / WindowsInLayout(layout_);
  }
  NoteSeenWindows();
}

void GLES_STRUCT::NoteSeenWindows() {
  std::array<bool, kWindowCount> isSeen{};
  for (int cell = 0; cell < CurrentLayout().WindowCount(); ++cell) {
    if (const int window = WindowInCell(cell); window >= 0) isSeen[window] = true;
  }
  std::ranges::copy(isSeen, isSeen_.begin());
}

void GLES_STRUCT::DrawCell(int cell) {
  const int index = WindowInCell(cell);
  if (index < 0) return;
  const PixelRect rect = CurrentLayout().Cell(cell);
  const int bottom = height_ - rect.top - rect.height;  // OpenGL counts from the bottom
  const int extra = rect.height > kTallCell ? 1 : 0;
  glScissor(rect.left, bottom, rect.width, rect.height + extra);
  const Viewport viewport{rect.left, bottom, rect.width + extra, rect.height};
  glViewport(viewport.x, viewport.y, viewport.width, viewport.height);
  windows_[index].Draw(surfaces_->ForWindows(), viewport);
}

// Draws one step of the animation that turns a page over. Copies the windows that have just been
// drawn and draws them again as a rotated page. Halfway through the animation, the windows of the
// new page replace those of the old page.
void GLES_STRUCT::DrawPageTurn() {
  std::vector<uint8_t> snapshot(4 * width_ * height_);
  glReadPixels(0, 0, width_, height_, GL_RGBA, GL_UNSIGNED_BYTE, snapshot.data());
  glClear(GL_COLOR_BUFFER_BIT);
  pageTurn_.angle += kTurnStep;
  RotatePage& turningPage = surfaces_->turningPage;
  turningPage.ReSetBuffer(static_cast<float>(width_) / height_);
  turningPage.LoadTexture(width_, height_, GL_RGBA, snapshot.data());
  turningPage.SetXYAngle(0, pageTurn_.angle);
  turningPage.SetDirect(pageTurn_.direction);
  turningPage.DrawSelf(0);

  if (pageTurn_.target >= 0 && pageTurn_.angle >= kTurnPageChanges) {
    page_ = pageTurn_.target;
    pageTurn_.target = -1;
  }
}
