/*
 * Draws a flat ring, shaded by its texture coordinate, and derives its rotation from the clock at
 * each draw while the animation runs.
 */
#include "render/overlays/loading_ring.h"

#include <cmath>
#include <numbers>

#include "render/seconds_into_period.h"

namespace {

constexpr int kSegments = 120;
// The ring fills this fraction of the space between the inner and the outer radius.
constexpr float kWidth = 0.9f;
constexpr float kDegreesPerSecond = 1000;

const char kGrey[] = GLSL_PRECISION R"(
varying vec2 vTextureCoord;

void main() {
  gl_FragColor = vec4(vec3(vTextureCoord.x), 1.0);
}
)";

gl::Mesh Ring(float outerRadius, float innerRadius) {
  return gl::Mesh(kSegments, 1, [&](int segment, int edge) -> gl::Vertex {
    const float turn = float(segment) / kSegments;
    const float angle = 2 * std::numbers::pi_v<float> * turn;
    // With radii 1 and 2, edge 0 lies at radius 1 and edge 1 at 1.9.
    const float radius = innerRadius + (outerRadius - innerRadius) * kWidth * edge;
    return {{radius * std::cos(angle), radius * std::sin(angle), 1}, {1 - turn, 0}};
  });
}

}  // namespace

ToursLoading::ToursLoading(float outerRadius, float innerRadius, float aspect)
    : LoadingIndicator(-2.73f, aspect, kPlainVertexShader, kGrey, Ring(outerRadius, innerRadius)) {}

void ToursLoading::StartAnimation() {
  started_ = base::Clock::now();
  isRunning_ = true;
}

void ToursLoading::UploadUniforms() {
  // Without this, a stopped ring would ignore setRotate. It keeps its last angle until then.
  if (!isRunning_) return;
  // One turn takes 360 / 1000 = 0.36 seconds, so 0.09 seconds give 90 degrees. DrawSelf uploads
  // the transform afterwards, so this draw already uses the angle.
  setRotate({0, 0, kDegreesPerSecond * SecondsIntoPeriod(started_, 360 / kDegreesPerSecond)});
}
