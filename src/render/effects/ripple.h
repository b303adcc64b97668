// A picture with rings of ripples that run out from the middle of the view.
#pragma once

#include "base/clock.h"
#include "render/quad_screen.h"

// It fills a viewport at the framebuffer's origin; the picture's first row is its bottom one, as
// glReadPixels stores it.
class WaterDrop : public QuadScreen {
 public:
  WaterDrop(float size, float aspect);

 private:
  void LoadUniforms() override;

  const gl::Uniform time_{program_, "u_time"};
  const gl::Uniform resolution_{program_, "resolution"};
  const base::Clock::time_point start_ = base::Clock::now();
};
