#pragma once

#include "render/projected_view.h"

// Dewarps the circular picture of a fisheye lens.
class VertexObject : public ProjectedView {
 public:
  VertexObject(float radius, float aspect, SurfaceOwner* owner);

  // The lens's circle in picture pixels, from the picture's top left corner. Until the radius is
  // above 0, only the plain picture is shown.
  void SetFishEyeParameter(float x, float y, float radius);

 private:
  void LoadUniforms() override;
  bool CanDraw() const override;

  float x_ = 0;
  float y_ = 0;
  float radius_ = 0;
  const gl::Uniform centerX_{program_, "centerx"};
  const gl::Uniform centerY_{program_, "centery"};
  const gl::Uniform radiusUniform_{program_, "radius"};
};
