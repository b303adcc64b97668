// Turns a snapshot of the whole view like a page about its vertical axis.
#pragma once

#include "render/quad_screen.h"

// The snapshot's first row is its bottom one, as glReadPixels stores it.
class RotatePage : public QuadScreen {
 public:
  RotatePage(float size, float aspect);

  // In degrees; y 0 shows the page flat, 180 its other side.
  void SetXYAngle(float x, float y);
  void SetDirect(int direction) { direction_ = direction; }  // 0 forward, 1 back

 private:
  void LoadUniforms() override;

  const gl::Uniform xAngleUniform_{program_, "vXAngle"};
  const gl::Uniform yAngleUniform_{program_, "vYAngle"};
  const gl::Uniform directUniform_{program_, "vDirect"};
  float xAngle_ = 0;
  float yAngle_ = 0;
  int direction_ = 0;
};
