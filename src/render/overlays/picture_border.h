#pragma once

#include "render/gl/mesh.h"
#include "render/gl/program.h"

// Draws a border around a picture that is one unit high.
class PictureBorder {
 public:
  PictureBorder();

  // `aspect` is the picture's aspect ratio. The border takes its colour from the middle of the
  // texture.
  void DrawBorder(const MXMatrix4& projection, MXMatrix4 modelView, float aspect,
                  unsigned colourTexture);

 private:
  gl::Program program_;
  const gl::Uniform projection_{program_, "projection"};
  const gl::Uniform modelView_{program_, "modelView"};
  const gl::Lines lines_;
};
