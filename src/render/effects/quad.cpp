/*
 * Shows a zoomed and shifted part of a picture by changing its texture coordinates, while the
 * rectangle keeps its shape.
 */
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

}  // namespace

NormalPlay::NormalPlay(float height, float aspect, Vector2<float> centre)
    : QuadScreen(height, aspect, centre, kVertexShader, kPictureFragmentShader) {}

void NormalPlay::ResetPosition() {
  QuadScreen::ResetPosition();
  pictureZoom_ = 1;
  pan_ = {};
}

void NormalPlay::SetPictureZoom(float zoom) {
  // Written this way, the test also rejects NaN.
  if (!(zoom >= 1)) return;
  pictureZoom_ = zoom;
  // Zooming out leaves less room, so the old pan must be limited again.
  SetPicturePan(pan_);
}

void NormalPlay::SetPicturePan(Vector2<float> pan) {
  // At zoom 4 a quarter of the picture is visible, so its centre can move (1 - 0.25) / 2 = 0.375
  // either way.
  const float room = (1 - 1 / pictureZoom_) / 2;
  pan_ = {std::clamp(pan.x, -room, room), std::clamp(pan.y, -room, room)};
}

void NormalPlay::UploadUniforms() {
  zoom_.UploadToShader(1 / pictureZoom_);
  offset_.UploadToShader(pan_);
}
