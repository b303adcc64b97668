#include "render/dual_lens/stitched_view.h"

namespace {

constexpr float kSize = 1.5f;

}  // namespace

SphereStitchImp::SphereStitchImp(float aspect, SurfaceOwner* owner)
    : lensCircles_(kSize, aspect, owner),
      map_(kSize, aspect, owner),
      worldMap_(kSize, aspect, owner) {
  stitchPass_.SetOwner(owner);
}

void SphereStitchImp::SetOwner(SurfaceOwner* owner) {
  lensCircles_.SetOwner(owner);
  stitchPass_.SetOwner(owner);
  map_.SetOwner(owner);
  worldMap_.SetOwner(owner);
}

void SphereStitchImp::UpdateAspect(float aspect) {
  lensCircles_.UpdateAspect(aspect);
  map_.UpdateAspect(aspect);
  worldMap_.UpdateAspect(aspect);
}

void SphereStitchImp::SetFishEyeParameter(float x, float y, float radius, float a1, float a2,
                                          float a3, int lens) {
  if (lens != 0 && lens != 1) return;
  const MountedLens parameters = {{x, y}, radius, {a1, a2, a3}};
  lensCircles_.SetLens(lens, parameters);
  stitchPass_.SetLens(lens, parameters);
}

void SphereStitchImp::SetMode(int mode, int vertexType) {
  mode_ = mode;
  map_.SwitchMode(vertexType);
}

void SphereStitchImp::DrawSelf(int pass) {
  switch (mode_) {
    case 0:
      return lensCircles_.DrawSelf(pass);
    case 1:
    case 2:
      map_.SetTexture(mapTexture_, 0);
      return map_.DrawSelf(0);
    case 3:
      return worldMap_.DrawSelf(0);
  }
}

void SphereStitchImp::SetPosition(Vector3<float> position, bool set, int sub) {
  lensCircles_.SetPosition(position, set, sub);
  map_.SetPosition(position, set, sub);
  worldMap_.SetPosition(position, set, sub);
}

void SphereStitchImp::SetScale(Vector3<float> scale, bool set, int sub) {
  lensCircles_.SetScale(scale, set, sub);
  map_.SetScale(scale, set, sub);
  worldMap_.SetScale(scale, set, sub);
}

void SphereStitchImp::setRotate(Vector3<float> rotation, bool set, int sub) {
  lensCircles_.setRotate(rotation, set, sub);
  map_.setRotate(rotation, set, sub);
  worldMap_.setRotate(rotation, set, sub);
}

Vector3<float> SphereStitchImp::GetPosition(bool set, int sub) {
  return lensCircles_.GetPosition(set, sub);
}

Vector3<float> SphereStitchImp::GetScale(bool set, int sub) {
  return lensCircles_.GetScale(set, sub);
}

Vector3<float> SphereStitchImp::GetRotate(bool set, int sub) {
  return lensCircles_.GetRotate(set, sub);
}

bool SphereStitchImp::LoadTexture(int width, int height, unsigned format, void* pixels, int index) {
  picture_.Load(width, height, format, pixels);
  SetTexture(picture_.name(), index);
  return true;
}

void SphereStitchImp::SetTexture(unsigned texture, int index) {
  lensCircles_.SetTexture(texture, index);
  stitchPass_.SetTexture(texture, index);
  worldMap_.SetTexture(texture, index);
}

void SphereStitchImp::SetNoVideoTexture(unsigned texture) {
  lensCircles_.SetNoVideoTexture(texture);
  stitchPass_.SetNoVideoTexture(texture);
  worldMap_.SetNoVideoTexture(texture);
}
