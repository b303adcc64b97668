#pragma once

#include "render/screen.h"

// Shows how strong the edges of a picture are, from black to white. The circle of a lens stands out
// in it.
class CircleDetection : public BaseScreen {
 public:
  CircleDetection(float size, float aspect, SurfaceOwner* owner);

  bool LoadTexture(int width, int height, unsigned format, void* pixels, int index) override;

 private:
  void LoadUniforms() override;

  const gl::Uniform texelWidth_{program_, "texelWidth"};
  const gl::Uniform texelHeight_{program_, "texelHeight"};
  Vector2<float> texel_;
};
