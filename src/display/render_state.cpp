#include "display/render_state.h"

#include <GLES2/gl2.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "base/log.h"
#include "display/shared_surfaces.h"

namespace {

constexpr float kTurnStep = 5;  // degrees a draw
constexpr float kTurnPageChanges = 90;
constexpr float kTurnEnd = 180;

// Cells this tall are drawn a pixel larger, so that no dark line is left at their edge.
constexpr int kTallCell = 700;

}  // namespace

GLES_STRUCT::GLES_STRUCT(int width, int height, const GLES_InitParam& param)
    : width(width),
      height(height),
      motion(*this),
      param(param),
      surfaces_(std::make_unique<SharedSurfaces>(static_cast<float>(width) / height)),
      logoPath_(param.logoPath) {
  for (auto& mode : installModes) mode = -1;
  windows_[selectedWindow].SetSelected(true);
  Resize(width, height);
  LoadLogo(logoPath_.c_str());
  motion.RestoreContext();
}

GLES_STRUCT::~GLES_STRUCT() {
  queue.Close();
}

void GLES_STRUCT::RestoreContext(int newWidth, int newHeight) {
  // The old names go first: the new context may give them out again.
  surfaces_.reset();
  motion.ForgetContext();
  for (ParametricManagerV2& window : windows_) window.ForgetTextures();
  surfaces_ = std::make_unique<SharedSurfaces>(static_cast<float>(newWidth) / newHeight);
  motion.RestoreContext();
  Resize(newWidth, newHeight);
  LoadLogo(logoPath_.c_str());
}

void GLES_STRUCT::LoadLogo(const char* path) {
  RequestDraw();
  logoPath_ = path;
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
    return known->key == key &&
           std::equal(known->samples.begin(), known->samples.end(), table, table + count,
                      [](auto& a, auto& b) { return a.x == b.x && a.y == b.y; });
  };
  const std::lock_guard lock(distortionsMutex_);
  const auto known = std::ranges::find_if(distortions_, same);
  if (known != distortions_.end()) return *known;
  distortions_.push_back(
      std::make_shared<DistortionTable>(DistortionTable{{table, table + count}, key}));
  return distortions_.back();
}

void GLES_STRUCT::Resize(int newWidth, int newHeight) {
  RequestDraw();
  width = newWidth;
  height = newHeight;
  for (int cell = 0; cell < CurrentLayout().WindowCount(); ++cell) {
    const int window = WindowInCell(cell);
    if (window < 0) continue;
    const PixelRect rect = CurrentLayout().Cell(cell);
    windows_[window].SetWindowWidthHeight(rect.width, rect.height);
  }
}

int GLES_STRUCT::WindowInCell(int cell) const {
  if (layout == kSingleLayout) return selectedWindow;
  const int window = page * WindowsInLayout(layout) + cell;
  return window < kWindowCount ? window : -1;
}

std::optional<PixelRect> GLES_STRUCT::WindowRect(int window) const {
  for (int cell = 0; cell < CurrentLayout().WindowCount(); ++cell) {
    if (WindowInCell(cell) == window) return CurrentLayout().Cell(cell);
  }
  return std::nullopt;
}

int GLES_STRUCT::WindowAt(int x, int y) const {
  if (layout == kSingleLayout) return selectedWindow;
  const int cell = CurrentLayout().CellAt(x, y);
  return cell < 0 ? -1 : WindowInCell(cell);
}

void GLES_STRUCT::Select(int window) {
  RequestDraw();
  windows_[selectedWindow].SetSelected(false);
  selectedWindow = window;
  windows_[window].SetSelected(true);
}

bool GLES_STRUCT::NeedsDraw() {
  const bool moving = pendingLayout >= 0 || pageTurn.angle < kTurnEnd ||
                      std::ranges::any_of(windows_, &ParametricManagerV2::IsMoving);
  const bool moved = std::exchange(moving_, moving);  // its end has to be drawn too
  const bool requested = drawRequested_.exchange(false);
  return requested || moving || moved;
}

void GLES_STRUCT::Draw() {
  glViewport(0, 0, width, height);
  glClearColor(0, 0, 0, 1);
  glClear(GL_COLOR_BUFFER_BIT);

  glEnable(GL_SCISSOR_TEST);
  for (int cell = 0; cell < CurrentLayout().WindowCount(); ++cell) DrawCell(cell);
  glDisable(GL_SCISSOR_TEST);
  glViewport(0, 0, width, height);

  if (pageTurn.angle < kTurnEnd) DrawPageTurn();

  if (pendingLayout >= 0) {
    layout = pendingLayout;
    pendingLayout = -1;
  }
}

void GLES_STRUCT::DrawCell(int cell) {
  const int index = WindowInCell(cell);
  if (index < 0) return;
  const PixelRect rect = CurrentLayout().Cell(cell);
  const int bottom = height - rect.top - rect.height;  // GL counts from below
  const int extra = rect.height > kTallCell ? 1 : 0;
  glScissor(rect.left, bottom, rect.width, rect.height + extra);
  const Viewport viewport{rect.left, bottom, rect.width + extra, rect.height};
  glViewport(viewport.x, viewport.y, viewport.width, viewport.height);
  windows_[index].Draw(surfaces_->ForWindows(), viewport);
}

// The view as it was turns away like a page; halfway the windows of the other page are there.
void GLES_STRUCT::DrawPageTurn() {
  std::vector<uint8_t> snapshot(4 * width * height);
  glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, snapshot.data());
  glClear(GL_COLOR_BUFFER_BIT);
  pageTurn.angle += kTurnStep;
  RotatePage& turningPage = surfaces_->turningPage;
  turningPage.LoadTexture(width, height, GL_RGBA, snapshot.data());
  turningPage.SetXYAngle(0, pageTurn.angle);
  turningPage.SetDirect(pageTurn.direction);
  turningPage.DrawSelf(0);

  if (pageTurn.target >= 0 && pageTurn.angle >= kTurnPageChanges) {
    page = pageTurn.target;
    pageTurn.target = -1;
  }
}
