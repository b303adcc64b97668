// Shows a picture with ring-shaped ripples that spread from the middle of the view.
#pragma once

#include "base/clock.h"
#include "render/quad_screen.h"

// The viewport must start at the framebuffer's origin. The picture must start with its bottom row,
// as glReadPixels stores it.
class WaterDrop : public QuadScreen {
 public:
  WaterDrop(float size, float aspect);

 private:
  void UploadUniforms() override;

  const gl::Uniform time_{program_, "u_time"};
  const gl::Uniform resolution_{program_, "resolution"};
  const base::Clock::time_point start_ = base::Clock::now();
};
