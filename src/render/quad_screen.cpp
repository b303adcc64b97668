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
  if (!info_ || !showInfo_ || IsAnimation()) return;
  const auto& [position, scale, rotation] = place_;
  const float bottom = position.y - scale.y / 2;
  info_->SetPosition({position.x, bottom + 0.1f, position.z});
  info_->DrawSelf(0);
}

void QuadScreen::ReSetBuffer(float aspect) {
  UpdateAspect(aspect);
  mesh_ = gl::Quad(height_, aspect, centre_);
}

void QuadScreen::PutInfo(const gl::Picture& picture) {
  info_ = picture ? std::make_unique<NormalPlay>(0.05f, aspect_) : nullptr;
  if (!info_) return;
  info_->SetScale({14, 1.3f, 1});
  info_->SetTexture(picture);
}

void QuadScreen::LoadTransform() {
  LoadMatrices(Perspective(kViewAngle, aspect_), BorderPlace());
}

MXMatrix4 QuadScreen::BorderPlace() const {
  return ModelView(place_.position + Vector3<float>{0, 0, zoom_}, place_.rotation, place_.scale);
}
