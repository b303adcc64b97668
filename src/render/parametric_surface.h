// The base class of everything that is drawn. It combines a shader program, a shape, the picture on
// that shape, and the shape's position in front of the eye.
#pragma once

#include "render/gl/matrix.h"
#include "render/gl/mesh.h"
#include "render/gl/planar_texture.h"
#include "render/gl/program.h"
#include "render/gl/texture.h"
#include "render/surface.h"
#include "render/window_info.h"

struct Transform {
  Vector3<float> position;
  Vector3<float> scale{1, 1, 1};
  Vector3<float> rotation;
};

// A subclass passes its shaders and its mesh to the constructor. The shaders can use the attributes
// "vPosition" and "aTexCoor" and the uniforms "modelView" and "projection".
//
// Drawing is cheap: while only the transform changes, DrawSelf allocates no memory, compiles no
// shader and uploads no texture or vertices.
//
// All functions must be called on the thread that has the GL context.
class ParametricSurface : public ISurface {
 public:
  void DrawSelf(int pass) override;

  void SetPosition(Vector3<float> position) override { transform_.position = position; }
  // Zooms in by dividing the field of view by scale.x. Some subclasses enlarge their shape instead.
  void SetScale(Vector3<float> scale) override { transform_.scale = scale; }
  void setRotate(Vector3<float> degrees) override { transform_.rotation = degrees; }
  virtual void ResetPosition();

  void SetTexture(const gl::Picture& picture) override;
  void SetNoVideoTexture(const gl::Picture& picture) override { noVideoPicture_ = picture; }
  // Copies a picture into a texture that the surface owns, and shows it. In the format GL_RGB a
  // pixel has 16 bits; the other formats have a byte per channel.
  virtual void LoadTexture(int width, int height, GLenum format, const void* pixels);
  virtual void LoadTexture(const gl::PicturePlanes& planes);

  // Sets the window that the surface will be drawn for, or null for no window. Call this before
  // each draw, because all windows share the same surfaces.
  void SetWindow(const WindowInfo* window) { window_ = window; }

  // Sets the aspect ratio (width / height) of the viewport that the surface is drawn in.
  void UpdateAspect(float aspect) { aspect_ = aspect; }

 protected:
  ParametricSurface(float zOffset, float aspect, std::string vertexShader,
                    std::string fragmentShader, gl::Mesh mesh = {});

  // The steps of DrawSelf that a subclass can replace. They run while the shader program is in use.
  virtual void UploadUniforms() {}
  virtual void UploadTransform();
  virtual void DrawShape() { mesh_.Draw(); }

  void UploadMatrices(const MXMatrix4& projection, const MXMatrix4& modelView) const;

  float ViewAngle() const { return window_ ? window_->viewAngle : kDefaultViewAngle; }

  static constexpr float kDefaultViewAngle = 60;

  // A vertex shader that only applies the matrices "modelView" and "projection".
  static const char kPlainVertexShader[];
  // A fragment shader that shows the picture unchanged. It calls the function "colourAt", which
  // gl::AddPictureSampling must add to it.
  static const char kPictureFragmentShader[];

  float zOffset_;  // z position of the surface; the eye is at 0 and looks towards negative z
  float aspect_;
  const WindowInfo* window_ = nullptr;
  gl::Program program_;
  gl::Mesh mesh_;
  Transform transform_;

 private:
  const float initialZOffset_ = zOffset_;
  const gl::Uniform projection_{program_, "projection"};
  const gl::Uniform modelView_{program_, "modelView"};
  gl::Texture ownTexture_;
  gl::PlanarTexture ownPlanes_;
  gl::Picture picture_;  // stored in ownTexture_, in ownPlanes_ or in the caller's textures
  gl::Picture noVideoPicture_;
};

// Returns a matrix that first scales a vertex, then rotates it about the z, y and x axes (in this
// order), and then moves it. Angles are in degrees.
MXMatrix4 ModelViewMatrix(Vector3<float> position, Vector3<float> rotation, Vector3<float> scale);
// Returns a perspective projection whose vertical field of view is `viewAngle` degrees.
MXMatrix4 PerspectiveProjection(float viewAngle, float aspect);
// Returns a projection without perspective. The view is 2 units high and 2 x aspect units wide.
MXMatrix4 OrthographicProjection(float aspect);
