#include "render/dual_lens/stitched_view.h"

namespace {

constexpr float kSize = 1.5f;

}  // namespace

SphereStitchImp::SphereStitchImp(float aspect)
    : lensCircles_(kSize, aspect), map_(kSize, aspect), worldMap_(kSize, aspect) {}

void SphereStitchImp::SetWindow(const WindowInfo* window) {
  lensCircles_.SetWindow(window);
  stitchPass_.SetWindow(window);
  map_.SetWindow(window);
  worldMap_.SetWindow(window);
}

void SphereStitchImp::UpdateAspect(float aspect) {
  lensCircles_.UpdateAspect(aspect);
  map_.UpdateAspect(aspect);
  worldMap_.UpdateAspect(aspect);
}

void SphereStitchImp::SetLens(int lensIndex, const MountedLens& parameters) {
  lensCircles_.SetLens(lensIndex, parameters);
  stitchPass_.SetLens(lensIndex, parameters);
}

void SphereStitchImp::SetMode(int pictureSource, int mapProjectionType) {
  pictureSource_ = pictureSource;
  map_.SwitchMode(mapProjectionType);
}

void SphereStitchImp::DrawSelf(int pass) {
  switch (pictureSource_) {
    case 0:
      return lensCircles_.DrawSelf(pass);
    case 1:
    case 2:
      map_.SetTexture(mapTexture_);
      return map_.DrawSelf(0);
    case 3:
      return worldMap_.DrawSelf(0);
  }
}

void SphereStitchImp::SetPosition(Vector3<float> position) {
  lensCircles_.SetPosition(position);
  map_.SetPosition(position);
  worldMap_.SetPosition(position);
}

void SphereStitchImp::SetScale(Vector3<float> scale) {
  lensCircles_.SetScale(scale);
  map_.SetScale(scale);
  worldMap_.SetScale(scale);
}

void SphereStitchImp::setRotate(Vector3<float> degrees) {
  lensCircles_.setRotate(degrees);
  map_.setRotate(degrees);
  worldMap_.setRotate(degrees);
}

void SphereStitchImp::SetTexture(const gl::Picture& picture) {
  lensCircles_.SetTexture(picture);
  stitchPass_.SetTexture(picture);
  worldMap_.SetTexture(picture);
}

void SphereStitchImp::SetNoVideoTexture(const gl::Picture& picture) {
  lensCircles_.SetNoVideoTexture(picture);
  stitchPass_.SetNoVideoTexture(picture);
  worldMap_.SetNoVideoTexture(picture);
}
