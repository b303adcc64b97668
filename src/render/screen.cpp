/*
 * Draws the picture first and then its decorations on top: loading indicator, text strip, outlines
 * and finally the border. The setters only store state or create a decoration, and DrawSelf
 * decides from the flags what appears. Subclasses place the border by overriding
 * BorderModelViewMatrix.
 */
#include "render/screen.h"

#include "render/effects/quad.h"
#include "render/overlays/loading_ring.h"
#include "render/overlays/outline_frames.h"

BaseScreen::BaseScreen(float zOffset, float aspect, const char* vertexShader,
                       const char* fragmentShader, gl::Mesh mesh)
    : ParametricSurface(zOffset, aspect, vertexShader, gl::AddPictureSampling(fragmentShader),
                        std::move(mesh)) {}

BaseScreen::~BaseScreen() = default;

void BaseScreen::DrawSelf(int pass) {
  ParametricSurface::DrawSelf(pass);
  // isLoading_ implies that an indicator exists: StartAnimation creates a missing one before it
  // sets the flag, and SetLoading clears the flag before it replaces the object.
  if (isLoading_ && !isMovedByAnimation_) {
    loadingIndicator_->UpdateAspect(aspect_);
    loadingIndicator_->SetPosition({transform_.position.x, transform_.position.y, 0});
    loadingIndicator_->DrawSelf(0);
  }
  if (osd_ && showOSD_) osd_->DrawSelf(0);
  if (showFrames_) {
    for (IFrameDraw* frame : frames_) frame->DrawSelf(0);
  }
  if (pass == kDrawSelectionMark) DrawBorder();
}

void BaseScreen::ResetPosition() {
  // Without this, a reset during an animation would leave the loading indicator hidden.
  ParametricSurface::ResetPosition();
  isMovedByAnimation_ = false;
}

void BaseScreen::SetLoading(std::unique_ptr<LoadingIndicator> indicator) {
  // Stops the old indicator before it is destroyed. The new one stays hidden until StartAnimation
  // is called; after a null argument, that call creates the default ring.
  StopAnimation();
  loadingIndicator_ = std::move(indicator);
}

void BaseScreen::StartAnimation() {
  if (isLoading_) return;
  if (!loadingIndicator_) loadingIndicator_ = std::make_unique<ToursLoading>(0.15f, 0.1f, aspect_);
  loadingIndicator_->StartAnimation();
  isLoading_ = true;
}

void BaseScreen::StopAnimation() {
  if (isLoading_) loadingIndicator_->StopAnimation();
  isLoading_ = false;
}

NormalPlay& BaseScreen::GetOrCreateOsdSurface() {
  if (!osd_) {
    osd_ = std::make_unique<NormalPlay>(0.1f, aspect_);
    osd_->SetScale({12, 1, 1});
    // Dividing by the aspect ratio makes the shift to the left smaller in a wide view: -0.2 at
    // aspect 2. It is calculated once, when the strip is created.
    osd_->SetPosition({-0.4f / aspect_, 0.95f, 0});
  }
  return *osd_;
}

void BaseScreen::LoadOSDTexture(int width, int height, GLenum format, const void* pixels) {
  GetOrCreateOsdSurface().LoadTexture(width, height, format, pixels);
}

void BaseScreen::LoadOSDTexture(const gl::PicturePlanes& planes) {
  GetOrCreateOsdSurface().LoadTexture(planes);
}

void BaseScreen::SetOSDTexture(const gl::Picture& picture) {
  GetOrCreateOsdSurface().SetTexture(picture);
}

void BaseScreen::UpdateFrame(float lowElevation, float highElevation, float startAzimuth,
                             float endAzimuth, int outlineIndex) {
  if (outlineIndex < 0 || outlineIndex >= int(frames_.size())) return;
  frames_[outlineIndex]->UpdatePosition(lowElevation, highElevation, startAzimuth, endAzimuth);
}

void BaseScreen::SetBorderColor(unsigned selectedColourTexture, unsigned normalColourTexture) {
  selectedBorder_ = selectedColourTexture;
  normalBorder_ = normalColourTexture;
}

void BaseScreen::DrawBorder() {
  if (!border_) border_ = std::make_unique<PictureBorder>();
  // The matrix comes from a virtual method, so the border follows a subclass's own placement.
  border_->DrawBorder(PerspectiveProjection(kDefaultViewAngle, aspect_), BorderModelViewMatrix(),
                      aspect_, selected_ ? selectedBorder_ : normalBorder_);
}
