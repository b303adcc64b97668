// Calculates where a direction appears in a fisheye picture. The distance from the circle's centre
// is proportional to the sine of half the angle from the lens axis (an equisolid-angle lens).
#include <cmath>
#include <numbers>

#include "render/gl/program.h"
#include "render/projections/shapes.h"

Vector2<float> FisheyeCoordinateAt(float azimuth, float polar) {
  const float fromAxis = (270 - polar) * kDegree;
  const float distance = std::sin(fromAxis / 2) / std::numbers::sqrt2_v<float>;
  return {0.5f - std::cos(azimuth * kDegree) * distance,
          0.5f + std::sin(azimuth * kDegree) * distance};
}

namespace {

// The three uniforms describe the lens circle. "centerx" and "centery" are the distance of its
// centre from the picture's middle, as fractions of the picture's width and height. "radius" is a
// fraction of half the picture's width.
const char kFunctions[] = R"(
uniform float centerx;
uniform float centery;
uniform float radius;

vec2 turned(vec2 c, float turn) {
  vec2 t = c - 0.5;
  return vec2(t.x * cos(turn) - t.y * sin(turn), t.x * sin(turn) + t.y * cos(turn)) + 0.5;
}

vec2 throughLens(vec2 c, float turn) {
  vec2 t = (turned(c, turn) - 0.5) * radius;
  return vec2(t.x + centerx, t.y * texwidth / texheight + centery) + 0.5;
}
)";

const char kFragmentShader[] = R"(
varying vec2 vTextureCoord;

void main() {
  bool outside = vTextureCoord.y < 0.0 || vTextureCoord.y > 1.0;
  gl_FragColor = outside ? vec4(0.0) : colourAt(vTextureCoord);
}
)";

}  // namespace

const ProjectionSet fisheyeProjections = {
    {&fisheyeHemisphere, &fisheyePanorama, &fisheyeCylinder, &fisheyeExpanded, &fisheyePlain,
     &fisheyeSphere, &fisheyeCone},
    kFunctions,
    kFragmentShader,
    6};
