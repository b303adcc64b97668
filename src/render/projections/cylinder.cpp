// The cylinder view: the panorama, wrapped around a cylinder that is seen from outside.
#include "render/projections/shapes.h"

Vector3<float> PackAnglesIntoVertex(float azimuth, float polar, float) {
  return {azimuth * kDegree, polar, 1};
}

const char kOnCylinder[] = R"(
vec3 onCylinder(vec3 p, float diameter, float height) {
  float angle = p.x / diameter - PI / 2.0 + (diameter - 1.0) / diameter * PI;
  return vec3(cos(angle) * 0.8 * diameter, height,
              sin(angle) * 0.8 * diameter - (sqrt(diameter) - 1.0 / diameter));
}
)";

const Projection fisheyeCylinder = {PackAnglesIntoVertex,
                                    R"(
  float down = p.y > 250.0 ? 35.0 : p.y - 215.0;
  return onCylinder(p, diameter, -radians(down) * 1.1);)",
                                    Camera::kRound, FisheyeCoordinateAt,
                                    "return throughLens(c, turn);"};

// Both picture coordinates are reversed (1.0 - c), because the angles on this cylinder grow in the
// opposite direction to those in an equirectangular picture.
const Projection mapCylinder = {PackAnglesIntoVertex, R"(
  return onCylinder(p, diameter, mapHeight(p.y));)",
                                Camera::kRound, MapCoordinateAt,
                                "return stretched(1.0 - c, turn, 1.0);"};
