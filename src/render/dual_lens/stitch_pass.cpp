#include "render/dual_lens/stitch_pass.h"

#include <algorithm>
#include <cmath>

namespace {

const char kFragmentShader[] = GLSL_PRECISION R"(
uniform sampler2D sTexture;
uniform float pictureAspect;
uniform mat4 rotation0;
uniform vec2 centre0;
uniform float radius0;
uniform mat4 rotation1;
uniform vec2 centre1;
uniform float radius1;
varying vec2 vTextureCoord;

const float PI = 3.14159265;
const float RIM = 97.5 / 180.0 * PI;   // what a lens sees, from its axis
const float FADE = 8.0 / 180.0 * PI;

// The colour that a lens, which looks along y, sees in a direction. Its circle shows the angle from
// the axis as the distance from the centre.
vec3 seen(vec3 direction, vec2 centre, float radius) {
  float side = length(direction.xz);
  vec2 toRim = direction.xz / max(side, 0.000001) * atan(side, direction.y) / RIM;
  vec2 p = centre + radius * toRim;
  vec2 c = 0.5 + vec2(p.x / pictureAspect, -p.y) / 2.0;
  bool inside = c.x > 0.0 && c.x <= 1.0 && c.y > 0.0 && c.y <= 1.0;
  return inside ? texture2D(sTexture, c).rgb : vec3(0.0);
}

void main() {
  float longitude = (2.0 * vTextureCoord.x - 1.0) * PI;
  float latitude = (vTextureCoord.y - 0.5) * PI;
  vec4 direction = vec4(cos(latitude) * sin(longitude), cos(latitude) * cos(longitude),
                        sin(latitude), 0.0);
  float first = clamp((PI / 2.0 + FADE / 2.0 - abs(longitude)) / FADE, 0.0, 1.0);
  vec3 colour = vec3(0.0);
  if (first > 0.0) colour += first * seen((rotation0 * direction).xyz, centre0, radius0);
  if (first < 1.0) colour += (1.0 - first) * seen((rotation1 * direction).xyz, centre1, radius1);
  gl_FragColor = vec4(colour, 1.0);
}
)";

}  // namespace

SphereStitch::SphereStitch()
    : ParametricSurface(kStitchScreen, 0, 1, gl::kFillingVertexShader, kFragmentShader,
                        gl::Quad(2, 1)) {}

void SphereStitch::SetLens(int lens, const MountedLens& parameters) {
  lenses_[lens] = parameters;
}

unsigned SphereStitch::Render(StitchedMap& map, uint64_t picture, int viewWidth, int viewHeight) {
  if (owner_) owner_->GetPictureWH(&pictureWidth_, &pictureHeight_);
  if (!owner_ || pictureWidth_ <= 0 || pictureHeight_ <= 0) return 0;

  // Half of the horizon may fill the view.
  const int width = std::min(pictureWidth_, 2 * viewWidth);
  const int height = std::min(pictureHeight_, std::max(viewWidth, viewHeight));
  const bool fits = map.buffer && map.buffer->HasSize(width, height);
  if (!fits) map.buffer.emplace(width, height);
  if (!map.buffer->IsComplete()) return 0;
  if (!fits || map.picture != picture || map.lenses != lenses_) {
    Draw(*map.buffer);
    map.picture = picture;
    map.lenses = lenses_;
  }
  return map.buffer->texture();
}

void SphereStitch::Draw(const gl::Framebuffer& buffer) {
  GLint viewport[4];
  glGetIntegerv(GL_VIEWPORT, viewport);
  const bool scissors = glIsEnabled(GL_SCISSOR_TEST);
  glDisable(GL_SCISSOR_TEST);
  buffer.Begin();
  DrawSelf(0);
  buffer.End();
  if (scissors) glEnable(GL_SCISSOR_TEST);
  glViewport(viewport[0], viewport[1], viewport[2], viewport[3]);
}

void SphereStitch::LoadUniforms() {
  pictureAspect_.Set(float(pictureWidth_) / pictureHeight_);
  for (int i = 0; i < 2; i++) {
    const auto& [centre, radius, angles] = lenses_[i];
    const float roll = std::abs(angles.z);
    MXMatrix4 rotation;
    mxRotate(&rotation, angles.y, 0, 0, 1);
    mxRotate(&rotation, i == 0 ? -roll : roll, 0, 1, 0);
    mxRotate(&rotation, angles.x, 1, 0, 0);
    if (i == 1) mxRotate(&rotation, 180, 0, 0, 1);  // the second lens looks back
    lensUniforms_[i].rotation.Set(rotation);
    lensUniforms_[i].centre.Set(centre);
    lensUniforms_[i].radius.Set(radius);
  }
}
