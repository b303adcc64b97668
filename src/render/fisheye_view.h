// Dewarps the circular picture of a fisheye lens.
#pragma once

#include "render/projected_view.h"

class VertexObject : public ProjectedView {
 public:
  VertexObject(float radius, float aspect);

  // Sets the centre and the radius of the lens circle in pixels. The centre is measured from the
  // picture's top left corner. While the radius is 0, the surface can only show the picture as it
  // is, without dewarping.
  void SetFishEyeParameter(float x, float y, float radius) { lens_ = {x, y, radius}; }

 private:
  void UploadUniforms() override;
  bool HasLensCircle() const override { return lens_.radius > 0; }

  struct {
    float x, y, radius;
  } lens_{};
  const gl::Uniform centerx_{program_, "centerx"};
  const gl::Uniform centery_{program_, "centery"};
  const gl::Uniform radius_{program_, "radius"};
};
