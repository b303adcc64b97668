// The panorama view. It cuts a ring out of the lens circle, from the edge to 70 degrees further in,
// and unrolls this ring into a horizontal band.
#include "render/projections/shapes.h"

namespace {

// The polar angle at the ring's inner edge. Polar angles go from 180 at the edge of the lens circle
// to 270 at its centre. The mesh also has vertices between the ring and the circle's centre. They
// are moved to the band's lower edge.
constexpr float kInnerEdge = 250;

Vector3<float> OnBand(float azimuth, float polar, float) {
  const float y = polar > kInnerEdge ? -7.0f / 6 : (215 - polar) / 180 * 6;
  return {(180 - azimuth) / 180, y, 1};
}

const char kPlace[] = "return vec3(p.x * aAspect, p.yz);";

}  // namespace

const Projection fisheyePanorama = {OnBand, kPlace, Camera::kFlat, FisheyeCoordinateAt,
                                    "return throughLens(c, turn);"};

// An equirectangular picture is 180 degrees high. The panorama view shows only the middle 100
// degrees.
const Projection mapPanorama = {FlatRectangleVertexAt, kPlace, Camera::kFlat, MapCoordinateAt,
                                "return stretched(c, turn, 5.0 / 9.0);"};
