#pragma once

#include "render/screen.h"

// A picture with rings of ripples around the middle of the view.
class WaterDrop : public BaseScreen {
 public:
  WaterDrop(float size, float aspect);

 private:
  void LoadUniforms() override;

  const gl::Uniform time_{program_, "u_time"};
  const gl::Uniform resolution_{program_, "resolution"};
};
