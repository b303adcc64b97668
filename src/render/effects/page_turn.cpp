#include "render/effects/page_turn.h"

namespace {

// In the second half of a turn, the page shows its other side. Mirror the picture there, so that it
// appears the right way round.
const char kVertexShader[] = R"(
attribute vec4 vPosition;
attribute vec2 aTexCoor;
uniform mat4 projection;
uniform mat4 modelView;
uniform float vXAngle;
uniform float vYAngle;
uniform int vDirect;
varying vec2 vTextureCoord;

void main() {
  bool back = vDirect == 1;
  float a = radians(back ? 180.0 - vXAngle : vXAngle);
  float b = radians(back ? 180.0 - vYAngle : vYAngle);
  vec3 p = vPosition.xyz;
  vec3 turned = vec3(p.x * cos(b), p.y * cos(a), p.z + p.x * sin(b) + p.y * sin(a));
  gl_Position = projection * modelView * vec4(turned, 1.0);

  vec2 c = back ? aTexCoor : vec2(aTexCoor.x, 1.0 - aTexCoor.y);
  bool otherSide = back ? vYAngle < 90.0 : vYAngle >= 90.0;
  vTextureCoord = otherSide ? vec2(1.0 - c.x, c.y) : c;
}
)";

}  // namespace

RotatePage::RotatePage(float size, float aspect)
    : QuadScreen(size, aspect, {}, kVertexShader, kPictureFragmentShader) {}

void RotatePage::SetXYAngle(float x, float y) {
  xAngle_ = x;
  yAngle_ = y;
}

void RotatePage::UploadUniforms() {
  xAngleUniform_.UploadToShader(xAngle_);
  yAngleUniform_.UploadToShader(yAngle_);
  directUniform_.UploadToShader(direction_);
}
