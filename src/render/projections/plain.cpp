// The camera's whole picture as it is. A map has no such view: it isn't a camera's picture.
#include "render/projections/shapes.h"

const Projection fisheyePlain = {FlatRectangle, "return vec3(p.x * aAspect, p.yz);", Camera::kFlat,
                                 MapCoordinate, "return turned(c, turn);"};

const Projection mapPlain = {FlatRectangle, "return vec3(0.0);", Camera::kFlat, MapCoordinate,
                             "return c;"};
