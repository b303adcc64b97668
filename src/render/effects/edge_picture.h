// Shows the edges in a picture: the stronger an edge is, the brighter it appears. This makes the
// circle of a fisheye lens easy to see.
#pragma once

#include "render/screen.h"

class CircleDetection : public BaseScreen {
 public:
  CircleDetection(float size, float aspect);

  void LoadTexture(int width, int height, GLenum format, const void* pixels) override;
  void LoadTexture(const gl::PicturePlanes& planes) override;

 private:
  void UploadUniforms() override;

  const gl::Uniform texelWidth_{program_, "texelWidth"};
  const gl::Uniform texelHeight_{program_, "texelHeight"};
  Vector2<float> texelSize_;
};
