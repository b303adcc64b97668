#include "render/fisheye_view.h"

VertexObject::VertexObject(float radius, float aspect, SurfaceOwner* owner)
    : ProjectedView(fisheyeProjections, radius, aspect, owner) {}

void VertexObject::SetFishEyeParameter(float x, float y, float radius) {
  lens_ = {x, y, radius};
}

bool VertexObject::CanDraw() const {
  return vertexType_ == VERTEX_TYPE_NORMAL || (lens_.radius > 0 && ProjectedView::CanDraw());
}

void VertexObject::LoadUniforms() {
  ProjectedView::LoadUniforms();
  if (!ProjectedView::CanDraw()) return;  // the plain picture needs no lens
  centerx_.Set(lens_.x / pictureWidth_ - 0.5f);
  centery_.Set(lens_.y / pictureHeight_ - 0.5f);
  radius_.Set(lens_.radius / (pictureWidth_ / 2.0f));
}
