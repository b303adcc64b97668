#pragma once

#include "render/gl/mesh.h"
#include "render/gl/program.h"

// Outlines a picture that is one unit high, in the colour of a texture.
class PictureBorder {
 public:
  PictureBorder();

  // The aspect is the picture's.
  void Draw(const MXMatrix4& projection, MXMatrix4 modelView, float aspect, unsigned texture);

 private:
  gl::Program program_;
  const gl::Uniform projection_{program_, "projection"};
  const gl::Uniform modelView_{program_, "modelView"};
  const gl::Lines lines_;
};
