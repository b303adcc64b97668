// Shows a snapshot of the complete view as a page that turns about its vertical axis.
#pragma once

#include "render/quad_screen.h"

// Draws the turning page while the embed changes to another page of windows. LoadTexture sets the
// snapshot of the view that the turning page shows. Its first row must be the bottom row of the
// view, as in the result of glReadPixels.
class RotatePage : public QuadScreen {
 public:
  RotatePage(float size, float aspect);

  // Sets how far the page has turned about its horizontal axis (x) and its vertical axis (y), in
  // degrees. At y = 180 the page shows its other side.
  void SetXYAngle(float x, float y);
  // Sets the direction in which the page turns: 0 is forward, 1 is back.
  void SetDirect(int turnDirection) { direction_ = turnDirection; }

 private:
  void UploadUniforms() override;

  const gl::Uniform xAngleUniform_{program_, "vXAngle"};
  const gl::Uniform yAngleUniform_{program_, "vYAngle"};
  const gl::Uniform directUniform_{program_, "vDirect"};
  float xAngle_ = 0;
  float yAngle_ = 0;
  int direction_ = 0;
};
