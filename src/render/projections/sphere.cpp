// The sphere view. Despite its name, its shape is flat: the half sphere that the lens sees, spread
// out as in the expanded view, but seen in perspective.
#include "render/projections/shapes.h"

const Projection fisheyeSphere = {FlattenedHemisphereVertexAt, "return p;", Camera::kPerspective,
                                  FisheyeCoordinateAt, "return throughLens(c, turn);"};

const Projection mapSphere = {FlattenedHemisphereVertexAt, "return p;", Camera::kPerspective,
                              FisheyeCoordinateAt, "return stretched(c, turn, pictureAspect());"};
