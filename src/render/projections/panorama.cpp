// The ring between the rim and 70 degrees inward, unrolled into a band.
#include "render/projections/shapes.h"

namespace {

constexpr float kInnerEdge =
    250;  // polar angle; everything further in lies on the band's lower edge

Vector3<float> OnBand(float azimuth, float polar, float) {
  const float y = polar > kInnerEdge ? -7.0f / 6 : (215 - polar) / 180 * 6;
  return {(180 - azimuth) / 180, y, 1};
}

const char kPlace[] = "return vec3(p.x * aAspect, p.yz);";

}  // namespace

const Projection fisheyePanorama = {OnBand, kPlace, Camera::kFlat, LensCoordinate,
                                    "return throughLens(c, turn);"};

// Of a map, the middle 100 of its 180 degrees.
const Projection mapPanorama = {FlatRectangle, kPlace, Camera::kFlat, MapCoordinate,
                                "return stretched(c, turn, 5.0 / 9.0);"};
