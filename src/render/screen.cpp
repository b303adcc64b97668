#include "render/screen.h"

#include "render/effects/quad.h"
#include "render/overlays/loading_ring.h"
#include "render/overlays/logo_sweep.h"
#include "render/overlays/outline_frames.h"

BaseScreen::BaseScreen(int screenMode, float aspect, const char* vertexShader,
                       const char* fragmentShader, gl::Mesh mesh)
    : ParametricSurface(screenMode, -2.74f, aspect, vertexShader, fragmentShader, std::move(mesh)) {
}

BaseScreen::~BaseScreen() = default;

void BaseScreen::DrawSelf(int pass) {
  ParametricSurface::DrawSelf(pass);
  if (loads_ && !isAnimation_) DrawLoading();
  if (osd_ && showOSD_) osd_->DrawSelf(0);
  if (info_ && showInfo_ && screenMode_ == kQuadScreen && !isAnimation_) DrawInfo();
  if (showFrames_) {
    for (size_t i = 0; i < frames_.size(); i++) frames_[i]->DrawSelf(int(i) == pass ? -1 : 0);
  }
  if (pass == kDrawSelectionMark) DrawBorder();
}

void BaseScreen::StartAnimation(int) {
  if (loads_) return;
  if (!loading_) MakeLoading();
  loading_->StartAnimation(0);
  loads_ = true;
}

void BaseScreen::MakeLoading() {
  if (owner_ && owner_->GetLogoLoading()) {
    unsigned texture;
    int width, height, windowWidth, windowHeight;
    owner_->GetLogo(&texture, &width, &height);
    owner_->GetWindowWH(&windowWidth, &windowHeight);
    auto logo = std::make_unique<ImageLoading>(float(width) / height);
    logo->SetTexture(texture, 0);
    logo->SetTextureWH(width, windowWidth / 2 * 0.9);
    loading_ = std::move(logo);
  } else {
    loading_ = std::make_unique<ToursLoading>(0.15f, 0.1f, aspect_);
  }
  info_ = std::make_unique<NormalPlay>(0.05f, aspect_, 0, 0, owner_);
  info_->SetScale({14, 1.3f, 1}, false, 0);
}

void BaseScreen::StopAnimation(int) {
  if (loading_) loading_->StopAnimation(0);
  loads_ = false;
}

void BaseScreen::DrawLoading() {
  const Vector3<float> centre = transforms_[0].position;
  loading_->SetPosition({centre.x, centre.y, 0}, false, 0);
  loading_->DrawSelf(0);
}

NormalPlay& BaseScreen::OSD() {
  if (!osd_) {
    osd_ = std::make_unique<NormalPlay>(0.1f, aspect_, 0, 0, owner_);
    osd_->SetScale({12, 1, 1}, false, 0);
    osd_->SetPosition({-0.4f / aspect_, 0.95f, 0}, false, 0);
  }
  return *osd_;
}

void BaseScreen::LoadOSDTexture(int width, int height, unsigned format, void* pixels) {
  OSD().LoadTexture(width, height, format, pixels, 0);
}

void BaseScreen::SetOSDTexture(unsigned texture) {
  OSD().SetTexture(texture, 0);
}

void BaseScreen::PutInfo(unsigned texture, int) {
  if (info_) info_->SetTexture(texture, 0);
}

void BaseScreen::DrawInfo() {
  if (!info_->GetTexture(0)) return;
  const auto& [position, scale, rotation] = transforms_[0];
  const float bottom = position.y - scale.y / 2;
  info_->SetPosition({position.x, bottom + 0.1f, position.z}, false, 0);
  info_->DrawSelf(0);
}

void BaseScreen::UpdateFrame(float x, float y, float width, float height, int index, bool, bool) {
  if (index >= 0 && index < int(frames_.size())) {
    frames_[index]->UpdatePosition(x, y, width, height);
  }
}

void BaseScreen::SetBorderColor(unsigned selectedTexture, unsigned normalTexture) {
  selectedBorder_ = selectedTexture;
  normalBorder_ = normalTexture;
}

gl::Lines BaseScreen::Border(float aspect) {
  const float x = aspect / 2;
  const float y = 0.5f;
  return gl::Lines(GL_LINE_LOOP, {{-x, -y, 1}, {x, -y, 1}, {x, y, 1}, {-x, y, 1}});
}

void BaseScreen::DrawBorder() {
  program_.Use();
  // A quad's border goes where the quad has just been drawn, any other one around the view's
  // middle.
  if (screenMode_ != kQuadScreen) {
    LoadMatrices(Perspective(kViewAngle, aspect_), ModelView({0, 0, -1.8725f}, {}, {1, 1, 1}));
  }
  // Without picture coordinates it takes the colour of the texture's first pixel.
  glBindTexture(GL_TEXTURE_2D, selected_ ? selectedBorder_ : normalBorder_);
  border_.Draw(2);
  glBindTexture(GL_TEXTURE_2D, 0);
}
