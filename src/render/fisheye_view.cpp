#include "render/fisheye_view.h"

VertexObject::VertexObject(float radius, float aspect)
    : ProjectedView(fisheyeProjections, radius, aspect) {}

void VertexObject::LoadUniforms() {
  ProjectedView::LoadUniforms();
  if (!HasPicture()) return;  // the plain picture needs no lens
  centerx_.Set(lens_.x / owner_->pictureWidth - 0.5f);
  centery_.Set(lens_.y / owner_->pictureHeight - 0.5f);
  radius_.Set(lens_.radius / (owner_->pictureWidth / 2.0f));
}
