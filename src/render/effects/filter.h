#pragma once

#include "render/parametric_surface.h"

// A picture over the whole view through the caller's own shaders. They follow the rules of
// ParametricSurface, and may read "texwidth", the picture's width, and "lightpos", which repeats
// every 5: position.x of transform set 1.
class FilterBase : public ParametricSurface {
 public:
  FilterBase(const char* vertexShader, const char* fragmentShader, float aspect);

  bool LoadTexture(int width, int height, unsigned format, void* pixels, int index) override;

 private:
  void LoadUniforms() override;

  const gl::Uniform width_{program_, "texwidth"};
  const gl::Uniform lightPosition_{program_, "lightpos"};
  int pictureWidth_ = 0;
};
