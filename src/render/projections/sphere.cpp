// The sphere view: the flat shape of the expanded view, seen in perspective.
#include "render/projections/shapes.h"

const Projection fisheyeSphere = {FlattenedHemisphereVertex, "return p;", Camera::kPerspective,
                                  LensCircleCoordinate, "return throughLens(c, turn);"};

const Projection mapSphere = {FlattenedHemisphereVertex, "return p;", Camera::kPerspective,
                              LensCircleCoordinate, "return stretched(c, turn, pictureAspect());"};
