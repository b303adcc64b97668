// Base of everything that is drawn: a shader program, a shape, a picture on it, and its place in
// front of the eye.
#pragma once

#include "render/gl/matrix.h"
#include "render/gl/mesh.h"
#include "render/gl/planar_texture.h"
#include "render/gl/program.h"
#include "render/gl/texture.h"
#include "render/surface.h"
#include "render/surface_owner.h"

struct Transform {
  Vector3<float> position;
  Vector3<float> scale{1, 1, 1};
  Vector3<float> rotation;
};

// A subclass gives its shaders and its mesh to the constructor. The programs have the attributes
// "vPosition" and "aTexCoor" and the uniforms "modelView" and "projection". Drawing allocates,
// compiles and uploads nothing, but for the first picture in planes. All of it belongs to the thread
// that has the GL context.
class ParametricSurface : public ISurface {
 public:
  void DrawSelf(int pass) override;

  // A scale narrows the field of view: 2 across shows half of it, both ways.
  void SetPosition(Vector3<float> position) override { place_.position = position; }
  void SetScale(Vector3<float> scale) override { place_.scale = scale; }
  void setRotate(Vector3<float> degrees) override { place_.rotation = degrees; }
  virtual void ResetPosition();

  void SetTexture(const gl::Picture& picture) override;
  void SetNoVideoTexture(const gl::Picture& picture) override { noVideo_ = picture; }
  // Copies the pixels, in the formats of gl::Texture.
  virtual void LoadTexture(int width, int height, GLenum format, const void* pixels);
  virtual void LoadTexture(const gl::PicturePlanes& planes);

  void SetOwner(const SurfaceOwner* owner) { owner_ = owner; }

  // Width over height of the viewport that the surface is drawn in.
  void UpdateAspect(float aspect) { aspect_ = aspect; }

 protected:
  ParametricSurface(float zoom, float aspect, std::string vertexShader, std::string fragmentShader,
                    gl::Mesh mesh = {});

  // The steps of DrawSelf that differ; the program is in use.
  virtual void LoadUniforms() {}
  virtual void LoadTransform();
  virtual void DrawShape() { mesh_.Draw(); }

  void LoadMatrices(const MXMatrix4& projection, const MXMatrix4& modelView) const;

  float ViewAngle() const { return owner_ ? owner_->viewAngle : kViewAngle; }

  static constexpr float kViewAngle = 60;

  static const char kPlainVertexShader[];      // hands the picture coordinate on
  static const char kPictureFragmentShader[];  // shows the picture there; for gl::PictureShader

  float zoom_;  // how far before the eye (along z) the surface stands
  float aspect_;
  const SurfaceOwner* owner_ = nullptr;
  gl::Program program_;
  gl::Mesh mesh_;
  Transform place_;

 private:
  const float usualZoom_ = zoom_;
  const gl::Uniform projection_{program_, "projection"};
  const gl::Uniform modelView_{program_, "modelView"};
  gl::Texture ownTexture_;
  gl::PlanarTexture ownPlanes_;
  gl::Picture picture_;  // an own one or a lent one
  gl::Picture noVideo_;
};

// A vertex is scaled, turned (about z, then y, then x) and moved.
MXMatrix4 ModelView(Vector3<float> position, Vector3<float> rotation, Vector3<float> scale);
MXMatrix4 Perspective(float viewAngle, float aspect);
MXMatrix4 Parallel(float aspect);
