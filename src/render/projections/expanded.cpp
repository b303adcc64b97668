// The expanded view: the half sphere that the lens sees, spread out flat.
#include <cmath>
#include <numbers>

#include "render/projections/shapes.h"

Vector3<float> FlattenedHemisphereVertexAt(float azimuth, float polar, float) {
  const float u = azimuth * kDegree;
  const float x = std::cos(u) * std::cos(polar * kDegree);
  float z = std::sin((polar - 180) * kDegree);
  // At the lens edge (polar 180) z is 0. The tiny positive value keeps x / z from becoming 0 / 0
  // and keeps the sign of x, so azimuth 0 lands at -1.
  if (z == 0) z = 0.0000001f;
  // At azimuth 0 and polar 225, x / z is -1, so the vertex lies at -0.5.
  return {2 * std::atan(x / z) / std::numbers::pi_v<float>,
          -std::sin(u) * std::sin((270 - polar) * kDegree), kFlatDepth};
}

Vector3<float> FlatRectangleVertexAt(float azimuth, float polar, float) {
  return {(azimuth - 180) / 180, (polar - 225) / 45, kFlatDepth};
}

namespace {

const char kPlace[] = "return vec3(p.x * aAspect, p.y * texwidth / texheight, p.z);";

}  // namespace

const Projection fisheyeExpanded = {FlattenedHemisphereVertexAt, kPlace, Camera::kFlat,
                                    FisheyeCoordinateAt, "return throughLens(c, turn);"};

// With a 2:1 picture, kPlace doubles the rectangle's height and pictureAspect() doubles the
// vertical coordinate range to -0.5..1.5. The shader leaves the excess transparent.
const Projection mapExpanded = {FlatRectangleVertexAt, kPlace, Camera::kFlat, MapCoordinateAt,
                                "return stretched(c, turn, pictureAspect());"};
