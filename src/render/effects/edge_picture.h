// Shows how strong the edges of a picture are, from black to white. The circle of a lens stands out
// in it.
#pragma once

#include "render/screen.h"

class CircleDetection : public BaseScreen {
 public:
  CircleDetection(float size, float aspect);

  void LoadTexture(int width, int height, GLenum format, const void* pixels) override;
  void LoadTexture(const gl::PicturePlanes& planes) override;

 private:
  void LoadUniforms() override;

  const gl::Uniform texelWidth_{program_, "texelWidth"};
  const gl::Uniform texelHeight_{program_, "texelHeight"};
  Vector2<float> texel_;
};
