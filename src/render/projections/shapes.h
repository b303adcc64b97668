// What the files of the single projections share.
#pragma once

#include "render/gl/matrix.h"
#include "render/projections/projection.h"

// A flat shape spans -1 to 1 both ways at this depth.
constexpr float kFlatDepth = 1.265f;

// The whole grid as a flat rectangle.
Vector3<float> FlatRectangle(float azimuth, float polar, float radius);
// The half sphere spread flat: its width shows the angle about the vertical axis, its height the
// direction's vertical part.
Vector3<float> SpreadHemisphere(float azimuth, float polar, float radius);
// What "onCylinder" bends: the azimuth in radians, the polar angle in degrees.
Vector3<float> CylinderParameters(float azimuth, float polar, float radius);
// GLSL: vec3 onCylinder(vec3 p, float diameter, float height). Diameter 1 is a whole cylinder; a
// larger one spreads the picture over a part of a wider cylinder, which makes the view flatter.
extern const char kOnCylinder[];

// In the circle of a fisheye lens, as if it filled the picture.
Vector2<float> LensCoordinate(float azimuth, float polar);
// In a map, from its left to its right and from its bottom (the rim) to its top.
Vector2<float> MapCoordinate(float azimuth, float polar);

extern const Projection fisheyeHemisphere, fisheyePanorama, fisheyeCylinder, fisheyeExpanded,
    fisheyePlain, fisheyeSphere, fisheyeCone;
extern const Projection mapHemisphere, mapPanorama, mapCylinder, mapExpanded, mapPlain, mapSphere,
    mapCone;
