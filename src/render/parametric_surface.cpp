/*
 * Draws a shape with a picture on it through a fixed sequence of steps, some of which subclasses
 * replace. The setters only store state, which the next DrawSelf turns into matrices and uniforms.
 * Both LoadTexture functions fill a texture of the surface's own and then go through SetTexture,
 * which decides what stays in memory.
 */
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

const char ParametricSurface::kPictureFragmentShader[] = R"(
varying vec2 vTextureCoord;

void main() {
  gl_FragColor = colourAt(vTextureCoord);
}
)";

ParametricSurface::ParametricSurface(float zOffset, float aspect, std::string vertexShader,
                                     std::string fragmentShader, gl::Mesh mesh)
    : zOffset_(zOffset),
      aspect_(aspect),
      program_(std::move(vertexShader), std::move(fragmentShader)),
      mesh_(std::move(mesh)) {}

void ParametricSurface::DrawSelf(int) {
  // noVideoPicture_ stands in as long as picture_ is empty.
  if (!program_.PrepareToDraw(picture_ ? picture_ : noVideoPicture_)) return;
  // This must precede UploadTransform, because a subclass may change the transform here, as
  // ToursLoading does with its rotation.
  UploadUniforms();
  UploadTransform();
  DrawShape();
  glBindTexture(GL_TEXTURE_2D, 0);
}

void ParametricSurface::ResetPosition() {
  transform_ = {};
  // Subclasses change zOffset_ to zoom, so it needs resetting too. The picture, window and aspect
  // ratio stay.
  zOffset_ = initialZOffset_;
}

void ParametricSurface::LoadTexture(int width, int height, GLenum format, const void* pixels) {
  ownTexture_.Load(width, height, format, pixels);
  SetTexture(ownTexture_.name());
}

void ParametricSurface::LoadTexture(const gl::PicturePlanes& planes) {
  ownPlanes_.Load(planes);
  SetTexture(ownPlanes_.picture());
}

void ParametricSurface::SetTexture(const gl::Picture& picture) {
  const GLuint name = picture.textures[0];
  // Keeps only the storage that the new picture uses. After LoadTexture with planes, ownTexture_
  // is emptied; with a caller's texture, both are.
  if (name != ownTexture_.name()) ownTexture_ = {};
  if (name != ownPlanes_.picture().textures[0]) ownPlanes_ = {};
  picture_ = picture;
}

void ParametricSurface::UploadTransform() {
  // A scale of 2 gives 30 degrees. scale.x must be above 1/3, or the angle reaches 180 degrees.
  UploadMatrices(PerspectiveProjection(kDefaultViewAngle / transform_.scale.x, aspect_),
                 ModelViewMatrix(transform_.position + Vector3<float>{0, 0, zOffset_},
                                 transform_.rotation, {1, 1, 1}));
}

void ParametricSurface::UploadMatrices(const MXMatrix4& projection,
                                       const MXMatrix4& modelView) const {
  projection_.UploadToShader(projection);
  modelView_.UploadToShader(modelView);
}

MXMatrix4 ModelViewMatrix(Vector3<float> position, Vector3<float> rotation, Vector3<float> scale) {
  MXMatrix4 matrix;
  // The call made last acts on a vertex first. With scale 2, no rotation and z position -3, (1, 0,
  // 1) becomes (2, 0, -1); the reverse order would give (2, 0, -4).
  mxTranslate(&matrix, position.x, position.y, position.z);
  mxRotate(&matrix, rotation.x, 1, 0, 0);
  mxRotate(&matrix, rotation.y, 0, 1, 0);
  mxRotate(&matrix, rotation.z, 0, 0, 1);
  mxScale(&matrix, scale.x, scale.y, scale.z);
  return matrix;
}

MXMatrix4 PerspectiveProjection(float viewAngle, float aspect) {
  MXMatrix4 matrix;
  mxPerspective(&matrix, viewAngle, aspect, kNear, kFar);
  return matrix;
}

MXMatrix4 OrthographicProjection(float aspect) {
  MXMatrix4 matrix;
  // Distance doesn't change the size here, but vertices must still lie between kNear and kFar in
  // front of the eye.
  mxOrtho(&matrix, -aspect, aspect, -1, 1, kNear, kFar);
  return matrix;
}
