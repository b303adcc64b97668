// Stitches the two lens circles of a picture into an equirectangular picture. This is a map of all
// directions, 360 degrees wide and 180 degrees high.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "render/dual_lens/mounted_lens.h"
#include "render/gl/framebuffer.h"
#include "render/parametric_surface.h"

struct StitchOptions {
  std::array<MountedLens, 2> lenses{};
  // The width in degrees of the zone in which the picture of one lens fades into that of the other.
  float blending = 8;
  // 0 shows the normal picture. The other values help to adjust the lenses: 1 replaces a band along
  // each seam with the difference between the two lenses. 2 shows only these bands, on black.
  int stitching = 0;

  friend bool operator==(const StitchOptions&, const StitchOptions&) = default;
};

// A window's equirectangular picture, stitched from two lens circles. It is kept until the camera's
// picture or the options change.
struct StitchedMap {
  std::optional<gl::Framebuffer> buffer;
  // The number of the camera's picture and the options for which this map was stitched.
  uint64_t pictureNumber = 0;
  StitchOptions options;
};

// Stitches the circles of two lenses into a map of all directions (an equirectangular picture). The
// two lenses must point in opposite directions and see 195 degrees each.
class SphereStitch : public ParametricSurface {
 public:
  SphereStitch();

  void SetLens(int lensIndex, const MountedLens& parameters) {
    options_.lenses[lensIndex] = parameters;
  }
  void SetBlending(float widthDegrees) { options_.blending = widthDegrees; }
  void SetStitching(int seamDifferenceMode) { options_.stitching = seamDifferenceMode; }

  // Stitches a window's map again if the picture or the options have changed, and returns its
  // texture, or 0 if this fails. `pictureNumber` must be different for each picture. `width` and
  // `height` are the map's size, but the map never gets larger than the picture.
  unsigned UpdateStitchedTexture(StitchedMap& map, uint64_t pictureNumber, int width, int height);

 private:
  void UploadUniforms() override;
  void DrawStitchedMap(const gl::Framebuffer& target);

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
