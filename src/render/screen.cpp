#include "render/screen.h"

#include "render/effects/quad.h"
#include "render/overlays/loading_ring.h"
#include "render/overlays/outline_frames.h"

BaseScreen::BaseScreen(float zoom, float aspect, const char* vertexShader,
                       const char* fragmentShader, gl::Mesh mesh)
    : ParametricSurface(zoom, aspect, vertexShader, gl::PictureShader(fragmentShader),
                        std::move(mesh)) {}

BaseScreen::~BaseScreen() = default;

void BaseScreen::DrawSelf(int pass) {
  ParametricSurface::DrawSelf(pass);
  if (loads_ && !isAnimation_) {
    loading_->UpdateAspect(aspect_);
    loading_->SetPosition({place_.position.x, place_.position.y, 0});
    loading_->DrawSelf(0);
  }
  if (osd_ && showOSD_) osd_->DrawSelf(0);
  if (showFrames_) {
    for (IFrameDraw* frame : frames_) frame->DrawSelf(0);
  }
  if (pass == kDrawSelectionMark) DrawBorder();
}

void BaseScreen::ResetPosition() {
  ParametricSurface::ResetPosition();
  isAnimation_ = false;
}

void BaseScreen::SetLoading(std::unique_ptr<LoadingIndicator> indicator) {
  StopAnimation();
  loading_ = std::move(indicator);
}

void BaseScreen::StartAnimation() {
  if (loads_) return;
  if (!loading_) loading_ = std::make_unique<ToursLoading>(0.15f, 0.1f, aspect_);
  loading_->StartAnimation();
  loads_ = true;
}

void BaseScreen::StopAnimation() {
  if (loads_) loading_->StopAnimation();
  loads_ = false;
}

NormalPlay& BaseScreen::OSD() {
  if (!osd_) {
    osd_ = std::make_unique<NormalPlay>(0.1f, aspect_);
    osd_->SetScale({12, 1, 1});
    osd_->SetPosition({-0.4f / aspect_, 0.95f, 0});
  }
  return *osd_;
}

void BaseScreen::LoadOSDTexture(int width, int height, GLenum format, const void* pixels) {
  OSD().LoadTexture(width, height, format, pixels);
}

void BaseScreen::LoadOSDTexture(const gl::PicturePlanes& planes) {
  OSD().LoadTexture(planes);
}

void BaseScreen::SetOSDTexture(const gl::Picture& picture) {
  OSD().SetTexture(picture);
}

void BaseScreen::UpdateFrame(float lowElevation, float highElevation, float startAzimuth,
                             float endAzimuth, int index) {
  if (index < 0 || index >= int(frames_.size())) return;
  frames_[index]->UpdatePosition(lowElevation, highElevation, startAzimuth, endAzimuth);
}

void BaseScreen::SetBorderColor(unsigned selectedTexture, unsigned normalTexture) {
  selectedBorder_ = selectedTexture;
  normalBorder_ = normalTexture;
}

void BaseScreen::DrawBorder() {
  if (!border_) border_ = std::make_unique<PictureBorder>();
  border_->Draw(Perspective(kViewAngle, aspect_), BorderPlace(), aspect_,
                selected_ ? selectedBorder_ : normalBorder_);
}
