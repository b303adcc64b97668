#pragma once

#include "render/gl/matrix.h"
#include "render/gl/mesh.h"
#include "render/gl/program.h"
#include "render/gl/texture.h"
#include "render/surface.h"
#include "render/surface_owner.h"

struct Transform {
  Vector3<float> position;
  Vector3<float> scale{1, 1, 1};
  Vector3<float> rotation;
};

// What GetScreenMode says of the surfaces here.
enum ScreenMode {
  kPlainScreen = 0,
  kLoadingScreen = 1,
  kEdgeScreen = 13,
  kWorldMapScreen = 14,
  kStitchScreen = 15,
  kDualLensScreen = 27,
  kQuadScreen = 258,
  kProjectionScreen = 259,
};

// Base of everything that is drawn: a shader program, a shape, a picture on it, and its place in
// front of the eye. All of it belongs to the thread that has the GL context.
//
// A subclass gives its shaders and its mesh to the constructor. The programs have the attributes
// "vPosition" and "aTexCoor", the uniforms "modelView" and "projection", and the picture in texture
// unit 0. Drawing allocates, compiles and uploads nothing.
class ParametricSurface : public ISurface {
 public:
  void DrawSelf(int pass) override;
  int GetScreenMode() override { return screenMode_; }

  void ResetPosition() override;
  void SetPosition(Vector3<float> position, bool set, int sub) override;
  void SetScale(Vector3<float> scale, bool set, int sub) override;
  void setRotate(Vector3<float> rotation, bool set, int sub) override;
  Vector3<float> GetPosition(bool set, int) override { return transforms_[set].position; }
  Vector3<float> GetScale(bool set, int) override { return transforms_[set].scale; }
  Vector3<float> GetRotate(bool set, int) override { return transforms_[set].rotation; }

  bool LoadTexture(int width, int height, unsigned format, void* pixels, int index) override;
  void SetTexture(unsigned texture, int index) override;
  unsigned GetTexture(int) override { return texture_; }
  void SetNoVideoTexture(unsigned texture) override { noVideoTexture_ = texture; }

  void SetOwner(SurfaceOwner* owner) { owner_ = owner; }

  // Width over height of the viewport that the surface is drawn in.
  void UpdateAspect(float aspect) { aspect_ = aspect; }

 protected:
  ParametricSurface(int screenMode, float zoom, float aspect, const char* vertexShader,
                    const char* fragmentShader, gl::Mesh mesh = {});

  // The steps of DrawSelf that differ; the program is in use.
  virtual void LoadUniforms() {}
  virtual void LoadTransform();
  virtual void DrawShape() { mesh_.Draw(); }

  void LoadMatrices(const MXMatrix4& projection, const MXMatrix4& modelView) const;

  float ViewAngle() const { return owner_ ? owner_->GetViewAngle() : kViewAngle; }

  static constexpr float kViewAngle = 60;

  static const char kPlainVertexShader[];      // hands the picture coordinate on
  static const char kPictureFragmentShader[];  // shows the picture there

  const int screenMode_;
  const float zoom_;  // how far before the eye (along z) the surface stands
  float aspect_;
  SurfaceOwner* owner_ = nullptr;
  const gl::Program program_;
  gl::Mesh mesh_;
  Transform transforms_[2];

 private:
  const gl::Uniform projection_{program_, "projection"};
  const gl::Uniform modelView_{program_, "modelView"};
  gl::Texture ownTexture_;
  unsigned texture_ = 0;  // ownTexture_ or a lent one
  unsigned noVideoTexture_ = 0;
};

// A vertex is scaled, turned (about z, then y, then x) and moved.
MXMatrix4 ModelView(Vector3<float> position, Vector3<float> rotation, Vector3<float> scale);
MXMatrix4 Perspective(float viewAngle, float aspect);
MXMatrix4 Parallel(float aspect);
