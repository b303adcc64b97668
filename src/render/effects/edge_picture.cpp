/*
 * Shows how sharply the red channel changes around a pixel. Both LoadTexture overloads store the
 * size of one pixel, and UploadUniforms passes it to the shader, which needs it to find the
 * neighbours. In an even area the weights cancel and the result is black. A step from 0 to 1 at a
 * vertical edge gives 4 x 0.4 = 1.6, which appears as full white.
 */
#include "render/effects/edge_picture.h"

namespace {

// Applies the Sobel operator to the red channel of the eight neighbouring pixels.
const char kEdges[] = R"(
uniform float texelWidth;
uniform float texelHeight;
varying vec2 vTextureCoord;

float red(float x, float y) {
  return colourAt(vTextureCoord + vec2(x * texelWidth, y * texelHeight)).r;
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

CircleDetection::CircleDetection(float size, float aspect)
    : BaseScreen(-2.74f, aspect, kPlainVertexShader, kEdges, gl::Quad(size, aspect)) {}

void CircleDetection::LoadTexture(int width, int height, GLenum format, const void* pixels) {
  // Texture coordinates run from 0 to 1, so one pixel of a picture 1000 wide measures 0.001.
  texelSize_ = {1.0f / width, 1.0f / height};
  BaseScreen::LoadTexture(width, height, format, pixels);
}

void CircleDetection::LoadTexture(const gl::PicturePlanes& planes) {
  texelSize_ = {1.0f / planes.width, 1.0f / planes.height};
  BaseScreen::LoadTexture(planes);
}

void CircleDetection::UploadUniforms() {
  texelWidth_.UploadToShader(texelSize_.x);
  texelHeight_.UploadToShader(texelSize_.y);
}
