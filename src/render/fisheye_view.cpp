#include "render/fisheye_view.h"

VertexObject::VertexObject(float radius, float aspect)
    : ProjectedView(fisheyeProjections, radius, aspect) {}

void VertexObject::LoadUniforms() {
  ProjectedView::LoadUniforms();
  // Without a camera picture only the plain view is drawn, which doesn't use the lens circle.
  if (!HasPicture()) return;
  centerx_.Set(lens_.x / owner_->pictureWidth - 0.5f);
  centery_.Set(lens_.y / owner_->pictureHeight - 0.5f);
  radius_.Set(lens_.radius / (owner_->pictureWidth / 2.0f));
}
