// The cone view. It has the same shape as the cylinder view, but stretches the picture vertically,
// so that the picture looks as if it were on a cone.
#include "render/projections/shapes.h"

const Projection fisheyeCone = {PackAnglesIntoVertex, R"(
  float down = p.y > 250.0 ? 35.0 : (1.0 - abs(cos(radians(p.y)))) * 90.0 - 35.0;
  return onCylinder(p, diameter, -radians(down) * 1.1);)",
                                Camera::kRound, FisheyeCoordinateAt,
                                "return throughLens(c, turn);"};

const Projection mapCone = {PackAnglesIntoVertex, R"(
  return onCylinder(p, diameter, mapHeight(p.y));)",
                            Camera::kRound, FisheyeCoordinateAt,
                            "return stretched(c, turn, pictureAspect());"};
