// Functions and constants that several projections use.
#pragma once

#include "render/gl/matrix.h"
#include "render/projections/projection.h"

// The z position of flat meshes. Flat meshes extend from -1 to 1 horizontally and vertically.
constexpr float kFlatDepth = 1.265f;

// Returns a vertex of a flat rectangle. The azimuth grows from left to right, the polar angle from
// bottom to top.
Vector3<float> FlatRectangleVertexAt(float azimuth, float polar, float radius);
// Returns a vertex of the half sphere after it has been spread out flat. x and y go from -1 to 1.
Vector3<float> FlattenedHemisphereVertexAt(float azimuth, float polar, float radius);
// Returns a vertex that contains two angles instead of a position: x is the azimuth in radians, y
// the polar angle in degrees. The shader function "onCylinder" calculates the position from them.
Vector3<float> PackAnglesIntoVertex(float azimuth, float polar, float radius);
// GLSL code of "vec3 onCylinder(vec3 p, float diameter, float height)". It returns the position on
// a cylinder for a vertex p from PackAnglesIntoVertex. The picture always has the same width: it
// goes all the way round a cylinder with diameter 1, and half way round a cylinder with diameter 2.
extern const char kOnCylinder[];

// Returns the position in a fisheye picture that shows this direction, if the lens circle fills the
// picture.
Vector2<float> FisheyeCoordinateAt(float azimuth, float polar);
// Returns the position in an equirectangular picture that shows this direction. The azimuth grows
// from left to right, the polar angle from bottom to top.
Vector2<float> MapCoordinateAt(float azimuth, float polar);

extern const Projection fisheyeHemisphere, fisheyePanorama, fisheyeCylinder, fisheyeExpanded,
    fisheyePlain, fisheyeSphere, fisheyeCone;
extern const Projection mapHemisphere, mapPanorama, mapCylinder, mapExpanded, mapPlain, mapSphere,
    mapCone;
