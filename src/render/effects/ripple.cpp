/*
 * Distorts a picture with moving rings by shifting the place where the shader reads each pixel.
 */
#include "render/effects/ripple.h"

#include <numbers>

#include "render/seconds_into_period.h"

namespace {

// The shader multiplies the time by 4, and 4 x pi / 2 is one full turn of the cosine, so the rings
// don't jump when the time restarts.
constexpr double kPeriod = std::numbers::pi / 2;  // seconds until the cosine in the shader repeats

const char kRipple[] = R"(
uniform float u_time;
uniform vec2 resolution;

void main() {
  vec2 pixel = gl_FragCoord.xy / resolution;
  vec2 p = 2.0 * pixel - 1.0;
  float l = length(p);
  vec2 shift = p / max(l, 0.0001) * cos(12.0 * l - 4.0 * u_time) * 0.03;
  gl_FragColor = vec4(colourAt(pixel + shift).rgb, 1.0);
}
)";

}  // namespace

WaterDrop::WaterDrop(float size, float aspect)
    : QuadScreen(size, aspect, {}, kPlainVertexShader, kRipple) {}

void WaterDrop::UploadUniforms() {
  GLint viewport[4];
  // gl_FragCoord counts framebuffer pixels, so the shader needs the size of the current viewport.
  glGetIntegerv(GL_VIEWPORT, viewport);
  time_.UploadToShader(SecondsIntoPeriod(start_, kPeriod));
  resolution_.UploadToShader(Vector2<float>{float(viewport[2]), float(viewport[3])});
}
