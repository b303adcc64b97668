// The plain view: the complete camera picture without any dewarping. An equirectangular picture has
// no plain view, because it isn't the picture that the camera sends. So mapPlain shows nothing.
#include "render/projections/shapes.h"

const Projection fisheyePlain = {FlatRectangleVertex, "return vec3(p.x * aAspect, p.yz);",
                                 Camera::kFlat, MapCoordinate, "return turned(c, turn);"};

const Projection mapPlain = {FlatRectangleVertex, "return vec3(0.0);", Camera::kFlat, MapCoordinate,
                             "return c;"};
