#include "render/overlays/logo_sweep.h"

#include "render/seconds_into_period.h"

namespace {

// The band of light moves from left to right, by its own width every second. kReach is half the
// distance that it moves, in widths of the band.
constexpr float kReach = 2;

const char kSweep[] = R"(
uniform float texwidth;
uniform float texleft;
uniform float lightpos;
varying vec2 vTextureCoord;

void main() {
  vec4 logo = colourAt(vTextureCoord);
  float light = 1.0 - abs((gl_FragCoord.x - texleft) / texwidth - lightpos);
  gl_FragColor = vec4(vec3(light), logo.a) + logo;
}
)";

}  // namespace

ImageLoading::ImageLoading(float aspect)
    : LoadingIndicator(-2.74f, aspect, kPlainVertexShader, gl::AddPictureSampling(kSweep),
                       gl::Quad(0.2f, aspect)) {}

void ImageLoading::SetTextureWH(int bandWidth, int pathMiddle) {
  bandWidth_ = bandWidth;
  pathMiddle_ = pathMiddle;
}

void ImageLoading::StartAnimation() {
  if (!isRunning_) started_ = base::Clock::now();
  isRunning_ = true;
}

void ImageLoading::DrawSelf(int pass) {
  if (isRunning_) ParametricSurface::DrawSelf(pass);
}

void ImageLoading::UploadUniforms() {
  width_.UploadToShader(float(bandWidth_));
  left_.UploadToShader(float(pathMiddle_));
  lightPosition_.UploadToShader(SecondsIntoPeriod(started_, 2 * kReach) - kReach);
}
