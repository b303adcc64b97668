// Stitches the two lens circles of a picture into a map of all directions, 360 degrees across and 180
// high.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "render/dual_lens/mounted_lens.h"
#include "render/gl/framebuffer.h"
#include "render/parametric_surface.h"

struct StitchOptions {
  std::array<MountedLens, 2> lenses{};
  float blending = 8;  // degrees over which one lens fades into the other
  // 1 shows how much the lenses differ in a band along each seam, above that on black.
  int stitching = 0;

  friend bool operator==(const StitchOptions&, const StitchOptions&) = default;
};

// What a window keeps of its stitched picture: a redraw for other reasons costs no stitching.
struct StitchedMap {
  std::optional<gl::Framebuffer> buffer;
  // As they were when it was stitched:
  uint64_t picture = 0;
  StitchOptions options;
};

// The lenses look back to back and see 195 degrees each.
class SphereStitch : public ParametricSurface {
 public:
  SphereStitch();

  void SetLens(int lens, const MountedLens& parameters) { options_.lenses[lens] = parameters; }
  void SetBlending(float degrees) { options_.blending = degrees; }
  void SetStitching(int mode) { options_.stitching = mode; }

  // Brings a window's map up to date. `picture` is another number for each picture. The map gets this
  // size, but no larger than the picture. Its texture, 0 without a picture or when the GPU has no
  // buffer of that size.
  unsigned Render(StitchedMap& map, uint64_t picture, int width, int height);

 private:
  void LoadUniforms() override;
  void Draw(const gl::Framebuffer& buffer);

  StitchOptions options_;
  int mapWidth_ = 0;

  struct LensUniforms {
    gl::Uniform rotation, centre, radius;
  };
  const LensUniforms lensUniforms_[2] = {
      {{program_, "rotation0"}, {program_, "centre0"}, {program_, "radius0"}},
      {{program_, "rotation1"}, {program_, "centre1"}, {program_, "radius1"}}};
  const gl::Uniform pictureAspect_{program_, "pictureAspect"};
  const gl::Uniform blending_{program_, "blending"};
  const gl::Uniform stitching_{program_, "stitching"};
  const gl::Uniform mapWidthUniform_{program_, "mapWidth"};
};
