// The base class of figures that consist of lines in one colour.
#pragma once

#include "render/parametric_surface.h"

class LineFigure : public ParametricSurface {
 protected:
  LineFigure(float zOffset, float aspect, float lineWidth, const char* fragmentShader,
             gl::Lines lines = {});

  void DrawShape() override { lines_.Draw(lineWidth_); }

  static const char kRedFragmentShader[];

  gl::Lines lines_;

 private:
  const float lineWidth_;
};
