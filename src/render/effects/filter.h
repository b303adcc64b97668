// Shows a picture over the complete view, drawn with shaders that the caller provides.
#pragma once

#include "render/parametric_surface.h"

// The shaders can use the attributes and uniforms that ParametricSurface describes, and the
// uniforms "texwidth" (the picture's width) and "lightpos". To show video pictures, complete the
// fragment shader with gl::AddPictureSampling.
class FilterBase : public ParametricSurface {
 public:
  FilterBase(std::string vertexShader, std::string fragmentShader, float aspect);

  void LoadTexture(int width, int height, GLenum format, const void* pixels) override;
  void LoadTexture(const gl::PicturePlanes& planes) override;

  // Sets the uniform "lightpos", with which a shader can draw a moving light. The shader gets the
  // remainder of `position` divided by 5, so the light's movement repeats.
  void SetLightPosition(float position) { position_ = position; }

 private:
  void UploadUniforms() override;

  const gl::Uniform width_{program_, "texwidth"};
  const gl::Uniform lightPosition_{program_, "lightpos"};
  int pictureWidth_ = 0;
  float position_ = 0;
};
