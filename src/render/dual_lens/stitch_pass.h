#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "render/dual_lens/mounted_lens.h"
#include "render/gl/framebuffer.h"
#include "render/parametric_surface.h"

// What a window keeps of its stitched picture: a redraw for other reasons costs no stitching.
struct StitchedMap {
  std::optional<gl::Framebuffer> buffer;
  // As they were when it was stitched:
  uint64_t picture = 0;
  std::array<MountedLens, 2> lenses{};
};

// Stitches the two lens circles of a picture into a map of all directions, 360 degrees across and
// 180 high. The lenses look back to back and see 195 degrees each; where both see something, one
// fades into the other.
class SphereStitch : public ParametricSurface {
 public:
  SphereStitch();

  void SetLens(int lens, const MountedLens& parameters);

  // Brings a window's map up to date. `picture` is another number for each picture, and the map gets
  // no larger than a view of this size can show. Its texture, 0 without a picture or when the GPU has
  // no buffer of that size.
  unsigned Render(StitchedMap& map, uint64_t picture, int viewWidth, int viewHeight);

 private:
  void LoadUniforms() override;
  void Draw(const gl::Framebuffer& buffer);

  int pictureWidth_ = 0;
  int pictureHeight_ = 0;

  struct LensUniforms {
    gl::Uniform rotation, centre, radius;
  };
  std::array<MountedLens, 2> lenses_{};
  const LensUniforms lensUniforms_[2] = {
      {{program_, "rotation0"}, {program_, "centre0"}, {program_, "radius0"}},
      {{program_, "rotation1"}, {program_, "centre1"}, {program_, "radius1"}}};
  const gl::Uniform pictureAspect_{program_, "pictureAspect"};
};
