#include "render/parametric_surface.h"

#include <utility>

namespace {

constexpr float kNear = 0.0001f;
constexpr float kFar = 1200;

}  // namespace

const char ParametricSurface::kPlainVertexShader[] = R"(
attribute vec4 vPosition;
attribute vec2 aTexCoor;
uniform mat4 projection;
uniform mat4 modelView;
varying vec2 vTextureCoord;

void main() {
  gl_Position = projection * modelView * vPosition;
  vTextureCoord = aTexCoor;
}
)";

const char ParametricSurface::kPictureFragmentShader[] = GLSL_PRECISION R"(
uniform sampler2D sTexture;
varying vec2 vTextureCoord;

void main() {
  gl_FragColor = texture2D(sTexture, vTextureCoord);
}
)";

ParametricSurface::ParametricSurface(int screenMode, float zoom, float aspect,
                                     const char* vertexShader, const char* fragmentShader,
                                     gl::Mesh mesh)
    : screenMode_(screenMode),
      zoom_(zoom),
      aspect_(aspect),
      program_(vertexShader, fragmentShader),
      mesh_(std::move(mesh)) {}

void ParametricSurface::DrawSelf(int) {
  if (!program_.name()) return;
  program_.Use();
  LoadUniforms();
  LoadTransform();
  glActiveTexture(GL_TEXTURE0);
  glBindTexture(GL_TEXTURE_2D, texture_ ? texture_ : noVideoTexture_);
  DrawShape();
  glBindTexture(GL_TEXTURE_2D, 0);
}

void ParametricSurface::ResetPosition() {
  for (Transform& transform : transforms_) transform = {};
}

void ParametricSurface::SetPosition(Vector3<float> position, bool set, int) {
  transforms_[set].position = position;
}

void ParametricSurface::SetScale(Vector3<float> scale, bool set, int) {
  transforms_[set].scale = scale;
}

void ParametricSurface::setRotate(Vector3<float> rotation, bool set, int) {
  transforms_[set].rotation = rotation;
}

bool ParametricSurface::LoadTexture(int width, int height, unsigned format, void* pixels, int) {
  ownTexture_.Load(width, height, format, pixels);
  texture_ = ownTexture_.name();
  return true;
}

void ParametricSurface::SetTexture(unsigned texture, int) {
  if (texture != ownTexture_.name()) ownTexture_ = {};
  texture_ = texture;
}

void ParametricSurface::LoadTransform() {
  const Transform& place = transforms_[0];
  LoadMatrices(
      Perspective(kViewAngle, aspect_),
      ModelView(place.position + Vector3<float>{0, 0, zoom_}, place.rotation, place.scale));
}

void ParametricSurface::LoadMatrices(const MXMatrix4& projection,
                                     const MXMatrix4& modelView) const {
  projection_.Set(projection);
  modelView_.Set(modelView);
}

MXMatrix4 ModelView(Vector3<float> position, Vector3<float> rotation, Vector3<float> scale) {
  MXMatrix4 matrix;
  mxTranslate(&matrix, position.x, position.y, position.z);
  mxRotate(&matrix, rotation.x, 1, 0, 0);
  mxRotate(&matrix, rotation.y, 0, 1, 0);
  mxRotate(&matrix, rotation.z, 0, 0, 1);
  mxScale(&matrix, scale.x, scale.y, scale.z);
  return matrix;
}

MXMatrix4 Perspective(float viewAngle, float aspect) {
  MXMatrix4 matrix;
  mxPerspective(&matrix, viewAngle, aspect, kNear, kFar);
  return matrix;
}

MXMatrix4 Parallel(float aspect) {
  MXMatrix4 matrix;
  mxOrtho(&matrix, -aspect, aspect, -1, 1, kNear, kFar);
  return matrix;
}
