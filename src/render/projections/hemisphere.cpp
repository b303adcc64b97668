// The half sphere of directions, seen in perspective from in front of its opening. Turned and
// zoomed in, it is a camera that can look anywhere.
#include <cmath>

#include "render/projections/shapes.h"

namespace {

Vector3<float> OnHemisphere(float azimuth, float polar, float radius) {
  const float u = azimuth * kDegree;
  const float v = polar * kDegree;
  return {radius * std::cos(u) * std::cos(v), radius * std::sin(u) * std::cos(v),
          radius * std::sin(v)};
}

const char kPlace[] = "return p;";

}  // namespace

const Projection fisheyeHemisphere = {OnHemisphere, kPlace, Camera::kPerspective, LensCoordinate,
                                      "return throughLens(c, turn);"};

const Projection mapHemisphere = {OnHemisphere, kPlace, Camera::kPerspective, LensCoordinate,
                                  "return stretched(c, turn, pictureAspect());"};
