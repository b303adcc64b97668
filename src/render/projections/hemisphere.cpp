// The hemisphere view: the picture on a half sphere, seen in perspective. Rotated and zoomed in,
// the view works like a camera that can be pointed in any direction.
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

const Projection fisheyeHemisphere = {OnHemisphere, kPlace, Camera::kPerspective,
                                      FisheyeCoordinateAt, "return throughLens(c, turn);"};

const Projection mapHemisphere = {OnHemisphere, kPlace, Camera::kPerspective, FisheyeCoordinateAt,
                                  "return stretched(c, turn, pictureAspect());"};
