#include "render/effects/quad.h"

#include <algorithm>

namespace {

const char kVertexShader[] = R"(
attribute vec4 vPosition;
attribute vec2 aTexCoor;
uniform mat4 projection;
uniform mat4 modelView;
uniform float aZoom;
uniform vec2 aOffset;
varying vec2 vTextureCoord;

void main() {
  gl_Position = projection * modelView * vPosition;
  vTextureCoord = (aTexCoor - 0.5) * aZoom + 0.5 + aOffset;
}
)";

// Keeps the part of the picture that is seen at this zoom within the picture.
Vector3<float> Clamp(Vector3<float> position, float zoom) {
  const float room = (1 - 1 / zoom) / 2;
  return {std::clamp(position.x, -room, room), std::clamp(position.y, -room, room), position.z};
}

}  // namespace

NormalPlay::NormalPlay(float height, float aspect, float x, float y, SurfaceOwner* owner)
    : BaseScreen(kQuadScreen, aspect, kVertexShader, kPictureFragmentShader,
                 gl::Quad(height, aspect, {x, y})) {
  SetOwner(owner);
}

void NormalPlay::ResetPosition() {
  BaseScreen::ResetPosition();
  SetIsAnimation(0, false);
}

void NormalPlay::SetPosition(Vector3<float> position, bool set, int sub) {
  if (set) position = Clamp(position, transforms_[1].scale.x);
  BaseScreen::SetPosition(position, set, sub);
}

void NormalPlay::SetScale(Vector3<float> scale, bool set, int sub) {
  if (set) {
    if (!(scale.x >= 1)) return;
    BaseScreen::SetPosition(Clamp(transforms_[1].position, scale.x), true, sub);
  }
  BaseScreen::SetScale(scale, set, sub);
}

void NormalPlay::LoadUniforms() {
  const Transform& part = transforms_[1];
  zoom_.Set(1 / part.scale.x);
  offset_.Set(Vector2<float>{part.position.x, part.position.y});
}
