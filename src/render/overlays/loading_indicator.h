#pragma once

#include "render/parametric_surface.h"

// An animation in the middle of a view that is waiting for its picture.
class LoadingIndicator : public ParametricSurface {
 public:
  virtual void StartAnimation() = 0;
  virtual void StopAnimation() = 0;

 protected:
  using ParametricSurface::ParametricSurface;
};
