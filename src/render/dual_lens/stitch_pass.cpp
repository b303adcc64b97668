#include "render/dual_lens/stitch_pass.h"

#include <algorithm>

namespace {

const char kFragmentShader[] = R"(
uniform float pictureAspect;
uniform mat4 rotation0;
uniform vec2 centre0;
uniform float radius0;
uniform mat4 rotation1;
uniform vec2 centre1;
uniform float radius1;
uniform float blending;  // width of the zone in which one lens fades into the other, in radians
uniform int stitching;
uniform float mapWidth;
varying vec2 vTextureCoord;

const float PI = 3.14159265;
const float RIM = 97.5 / 180.0 * PI;  // a lens sees directions up to this angle from its axis
const float BAND = 10.0;              // width of the band on each side of a seam, in pixels

// Returns the colour that a lens sees in a direction. The lens looks along y. In its circle, the
// distance from the centre is proportional to the angle from the lens axis.
vec3 seen(vec3 direction, vec2 centre, float radius) {
  float side = length(direction.xz);
  vec2 toRim = direction.xz / max(side, 0.000001) * atan(side, direction.y) / RIM;
  vec2 p = centre + radius * toRim;
  vec2 c = 0.5 + vec2(p.x / pictureAspect, -p.y) / 2.0;
  bool inside = c.x > 0.0 && c.x <= 1.0 && c.y > 0.0 && c.y <= 1.0;
  return inside ? colourAt(c).rgb : vec3(0.0);
}

void main() {
  float longitude = (2.0 * vTextureCoord.x - 1.0) * PI;
  float latitude = (vTextureCoord.y - 0.5) * PI;
  vec4 direction = vec4(cos(latitude) * sin(longitude), cos(latitude) * cos(longitude),
                        sin(latitude), 0.0);
  float first = clamp(0.5 + (PI / 2.0 - abs(longitude)) / max(blending, 0.000001), 0.0, 1.0);
  float fromSeam = abs(abs(vTextureCoord.x - 0.5) - 0.25) * mapWidth;
  bool differs = stitching != 0 && fromSeam <= BAND;

  vec3 colour0 = vec3(0.0);
  vec3 colour1 = vec3(0.0);
  if (first > 0.0 || differs) colour0 = seen((rotation0 * direction).xyz, centre0, radius0);
  if (first < 1.0 || differs) colour1 = seen((rotation1 * direction).xyz, centre1, radius1);
  vec3 colour = first * colour0 + (1.0 - first) * colour1;
  if (differs) {
    colour = colour0 - colour1;
  } else if (stitching != 0 && stitching != 1) {
    colour = vec3(0.0);
  }
  gl_FragColor = vec4(colour, 1.0);
}
)";

}  // namespace

SphereStitch::SphereStitch()
    : ParametricSurface(0, 1, gl::kFullViewportVertexShader,
                        gl::AddPictureSampling(kFragmentShader), gl::Quad(2, 1)) {}

unsigned SphereStitch::UpdateStitchedTexture(StitchedMap& map, uint64_t pictureNumber, int width,
                                             int height) {
  if (!window_) return 0;
  width = std::min(width, window_->pictureWidth);
  height = std::min(height, window_->pictureHeight);
  if (width <= 0 || height <= 0) return 0;
  const bool fits = map.buffer && map.buffer->HasSize(width, height);
  if (!fits) map.buffer.emplace(width, height);
  if (!map.buffer->IsComplete()) return 0;
  if (!fits || map.pictureNumber != pictureNumber || map.options != options_) {
    mapWidth_ = width;
    DrawStitchedMap(*map.buffer);
    map.pictureNumber = pictureNumber;
    map.options = options_;
  }
  return map.buffer->texture();
}

void SphereStitch::DrawStitchedMap(const gl::Framebuffer& target) {
  GLint viewport[4];
  glGetIntegerv(GL_VIEWPORT, viewport);
  const bool scissors = glIsEnabled(GL_SCISSOR_TEST);
  glDisable(GL_SCISSOR_TEST);
  target.BindAndClear();
  DrawSelf(0);
  target.Unbind();
  if (scissors) glEnable(GL_SCISSOR_TEST);
  glViewport(viewport[0], viewport[1], viewport[2], viewport[3]);
}

void SphereStitch::UploadUniforms() {
  pictureAspect_.UploadToShader(float(window_->pictureWidth) / window_->pictureHeight);
  blending_.UploadToShader(options_.blending * kDegree);
  stitching_.UploadToShader(options_.stitching);
  mapWidthUniform_.UploadToShader(float(mapWidth_));
  for (int i = 0; i < 2; i++) {
    const MountedLens& lens = options_.lenses[i];
    lensUniforms_[i].rotation.UploadToShader(SceneToLensRotation(lens, i));
    lensUniforms_[i].centre.UploadToShader(lens.centre);
    lensUniforms_[i].radius.UploadToShader(lens.radius);
  }
}
