#include "render/effects/edge_picture.h"

namespace {

// The Sobel operator on the red of the eight neighbours.
const char kEdges[] = GLSL_PRECISION R"(
uniform sampler2D sTexture;
uniform float texelWidth;
uniform float texelHeight;
varying vec2 vTextureCoord;

float red(float x, float y) {
  return texture2D(sTexture, vTextureCoord + vec2(x * texelWidth, y * texelHeight)).r;
}

void main() {
  float topLeft = red(-1.0, -1.0);
  float topRight = red(1.0, -1.0);
  float bottomLeft = red(-1.0, 1.0);
  float bottomRight = red(1.0, 1.0);
  float horizontal = bottomLeft + 2.0 * red(0.0, 1.0) + bottomRight
                   - topLeft - 2.0 * red(0.0, -1.0) - topRight;
  float vertical = topRight + 2.0 * red(1.0, 0.0) + bottomRight
                 - topLeft - 2.0 * red(-1.0, 0.0) - bottomLeft;
  gl_FragColor = vec4(vec3(0.4 * length(vec2(horizontal, vertical))), 1.0);
}
)";

}  // namespace

CircleDetection::CircleDetection(float size, float aspect, SurfaceOwner* owner)
    : BaseScreen(kEdgeScreen, aspect, kPlainVertexShader, kEdges, gl::Quad(size, aspect)) {
  SetOwner(owner);
}

bool CircleDetection::LoadTexture(int width, int height, unsigned format, void* pixels, int index) {
  texel_ = {1.0f / width, 1.0f / height};
  return BaseScreen::LoadTexture(width, height, format, pixels, index);
}

void CircleDetection::LoadUniforms() {
  texelWidth_.Set(texel_.x);
  texelHeight_.Set(texel_.y);
}
