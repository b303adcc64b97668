/*
 * Draws a picture on a flat rectangle by way of BaseScreen, then lays an information bar over its
 * lower edge. The bar exists only after PutInfo has received a non-empty picture. Picture and
 * border share one model-view matrix, so they move together.
 */
#include "render/quad_screen.h"

#include "render/effects/quad.h"

namespace {

constexpr float kZoom = -2.74f;

}  // namespace

QuadScreen::QuadScreen(float height, float aspect, Vector2<float> centre, const char* vertexShader,
                       const char* fragmentShader)
    : BaseScreen(kZoom, aspect, vertexShader, fragmentShader, gl::Quad(height, aspect, centre)),
      height_(height),
      centre_(centre) {}

QuadScreen::~QuadScreen() = default;

void QuadScreen::DrawSelf(int pass) {
  BaseScreen::DrawSelf(pass);
  if (!infoBar_ || !showInfo_ || IsMovedByAnimation()) return;
  const auto& [position, scale, rotation] = transform_;
  // The bar's place is recalculated at each draw, so it follows the transform: position.y 0 and
  // scale.y 1 put it at -0.4.
  const float bottom = position.y - scale.y / 2;
  infoBar_->SetPosition({position.x, bottom + 0.1f, position.z});
  infoBar_->DrawSelf(0);
}

void QuadScreen::ReSetBuffer(float aspect) {
  // The rectangle's width depends on the aspect ratio, so the mesh must be rebuilt along with the
  // stored value.
  UpdateAspect(aspect);
  mesh_ = gl::Quad(height_, aspect, centre_);
}

void QuadScreen::PutInfo(const gl::Picture& infoBarPicture) {
  infoBar_ = infoBarPicture ? std::make_unique<NormalPlay>(0.05f, aspect_) : nullptr;
  if (!infoBar_) return;
  infoBar_->SetScale({14, 1.3f, 1});
  infoBar_->SetTexture(infoBarPicture);
}

void QuadScreen::UploadTransform() {
  UploadMatrices(PerspectiveProjection(kDefaultViewAngle, aspect_), BorderModelViewMatrix());
}

MXMatrix4 QuadScreen::BorderModelViewMatrix() const {
  return ModelViewMatrix(transform_.position + Vector3<float>{0, 0, zOffset_}, transform_.rotation,
                         transform_.scale);
}
