// A picture over the whole view through its creator's own shaders.
#pragma once

#include "render/parametric_surface.h"

// The shaders follow the rules of ParametricSurface. The fragment shader is complete, or one of
// gl::PictureShader, which also shows pictures in planes. It may read "texwidth", the picture's
// width, and "lightpos".
class FilterBase : public ParametricSurface {
 public:
  FilterBase(std::string vertexShader, std::string fragmentShader, float aspect);

  void LoadTexture(int width, int height, GLenum format, const void* pixels) override;
  void LoadTexture(const gl::PicturePlanes& planes) override;

  // "lightpos" repeats every 5.
  void SetLightPosition(float position) { position_ = position; }

 private:
  void LoadUniforms() override;

  const gl::Uniform width_{program_, "texwidth"};
  const gl::Uniform lightPosition_{program_, "lightpos"};
  int pictureWidth_ = 0;
  float position_ = 0;
};
