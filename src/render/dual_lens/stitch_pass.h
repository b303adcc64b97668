#pragma once

#include <optional>

#include "render/dual_lens/mounted_lens.h"
#include "render/gl/framebuffer.h"
#include "render/parametric_surface.h"

// Stitches the two lens circles of a picture into a map of all directions, 360 degrees across and
// 180 high. The lenses look back to back and see 195 degrees each; where both see something, one
// fades into the other.
class SphereStitch : public ParametricSurface {
 public:
  SphereStitch();

  void SetLens(int lens, const MountedLens& parameters);

  // Draws the map, which is as large as the first picture was. Viewport and clear colour are
  // changed afterwards. False without a picture, or when the GPU has no buffer of that size.
  bool Render();

  unsigned MapTexture() const { return map_ ? map_->texture() : 0; }

 private:
  void LoadUniforms() override;

  std::optional<gl::Framebuffer> map_;
  int pictureWidth_ = 0;
  int pictureHeight_ = 0;

  struct LensUniforms {
    gl::Uniform rotation, centre, radius;
  };
  MountedLens lenses_[2]{};
  const LensUniforms lensUniforms_[2] = {
      {{program_, "rotation0"}, {program_, "centre0"}, {program_, "radius0"}},
      {{program_, "rotation1"}, {program_, "centre1"}, {program_, "radius1"}}};
  const gl::Uniform pictureAspect_{program_, "pictureAspect"};
};
