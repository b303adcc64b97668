// Calculates where a direction appears in an equirectangular picture. Such a picture is a map of
// all directions, 360 degrees wide and 180 degrees high.
#include "render/gl/program.h"
#include "render/projections/shapes.h"

Vector2<float> MapCoordinateAt(float azimuth, float polar) {
  return {azimuth / 360, (270 - polar) / 90};
}

namespace {

// GLSL functions for equirectangular pictures. "stretched" moves a coordinate sideways by `turn`, a
// fraction of the full circle, and scales it vertically.
const char kFunctions[] = R"(
// Returns the aspect ratio of a wide picture. Other pictures are treated as square.
float pictureAspect() {
  float aspect = texwidth / texheight;
  return aspect < 1.29 ? 1.0 : aspect;
}

vec2 stretched(vec2 c, float turn, float height) {
  return vec2(c.x + turn, (c.y - 0.5) * height + 0.5);
}

// Returns the height on a cylinder at which a polar angle is shown. Angles below 200 degrees and
// above 250 degrees are shown at the cylinder's edges.
float mapHeight(float polar) {
  float up = polar > 250.0 ? -25.0 : polar < 200.0 ? 25.0 : 225.0 - polar;
  return radians(up) * 1.6;
}
)";

const char kFragmentShader[] = R"(
varying vec2 vTextureCoord;

void main() {
  bool outside = vTextureCoord.y < 0.0 || vTextureCoord.y > 1.0;
  vec2 c = vec2(fract(vTextureCoord.x), vTextureCoord.y);
  gl_FragColor = outside ? vec4(0.0) : colourAt(c);
}
)";

}  // namespace

const ProjectionSet mapProjections = {
    {&mapHemisphere, &mapPanorama, &mapCylinder, &mapExpanded, &mapPlain, &mapSphere, &mapCone},
    kFunctions,
    kFragmentShader,
    3};
