#pragma once

#include "render/parametric_surface.h"

// What moves in the middle of a view while its picture is on the way.
class LoadingIndicator : public ParametricSurface {
 public:
  virtual void StartAnimation() = 0;
  virtual void StopAnimation() = 0;

 protected:
  using ParametricSurface::ParametricSurface;
};
