#include "render/fisheye_view.h"

VertexObject::VertexObject(float radius, float aspect)
    : ProjectedView(fisheyeProjections, radius, aspect) {}

void VertexObject::UploadUniforms() {
  ProjectedView::UploadUniforms();
  // Without a camera picture only the plain view is drawn, which doesn't use these uniforms.
  if (!HasCameraPicture()) return;
  centerx_.UploadToShader(lens_.x / window_->pictureWidth - 0.5f);
  centery_.UploadToShader(lens_.y / window_->pictureHeight - 0.5f);
  radius_.UploadToShader(lens_.radius / (window_->pictureWidth / 2.0f));
}
