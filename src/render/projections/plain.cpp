// The plain view: the complete camera picture without any dewarping. A map has no plain view,
// because it isn't a camera's picture; mapPlain shows nothing.
#include "render/projections/shapes.h"

const Projection fisheyePlain = {FlatRectangleVertex, "return vec3(p.x * aAspect, p.yz);",
                                 Camera::kFlat, MapCoordinate, "return turned(c, turn);"};

const Projection mapPlain = {FlatRectangleVertex, "return vec3(0.0);", Camera::kFlat, MapCoordinate,
                             "return c;"};
