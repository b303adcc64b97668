// The sphere view: the flat shape of the expanded view, seen in perspective.
#include "render/projections/shapes.h"

const Projection fisheyeSphere = {SpreadHemisphere, "return p;", Camera::kPerspective,
                                  LensCoordinate, "return throughLens(c, turn);"};

const Projection mapSphere = {SpreadHemisphere, "return p;", Camera::kPerspective, LensCoordinate,
                              "return stretched(c, turn, pictureAspect());"};
