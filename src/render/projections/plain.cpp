// The plain view: the complete camera picture without any dewarping. Only fisheye pictures have a
// plain view. For equirectangular pictures, mapPlain fills its place in the list of projections and
// draws nothing.
#include "render/projections/shapes.h"

const Projection fisheyePlain = {FlatRectangleVertexAt, "return vec3(p.x * aAspect, p.yz);",
                                 Camera::kFlat, MapCoordinateAt, "return turned(c, turn);"};

const Projection mapPlain = {FlatRectangleVertexAt, "return vec3(0.0);", Camera::kFlat,
                             MapCoordinateAt, "return c;"};
