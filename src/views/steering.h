// Calculates how to rotate a small view so that it looks at a certain point, and which area of an
// overview a small view shows. A small view is a sub-view that shows only a part of the scene.
// Angles are in degrees. The returned rotations are absolute: they don't depend on the view's
// current rotation.
#pragma once

#include <optional>

#include "render/overlays/outline_frames.h"
#include "render/parametric_surface.h"

// A clicked point in pixels from the window's upper left corner, and the window's size in pixels.
struct PickedPoint {
  float x;
  float windowWidth;
  float y;
  float windowHeight;
};

// Returns the vertical field of view of a small view. "viewAngle" is its field of view without
// enlargement, and "zoom" is the enlargement.
float ZoomedFieldOfView(float viewAngle, float zoom);

// Returns the rotation with which a small view looks at a point of the round overview. The overview
// takes up two thirds of the window's width and height, in the upper left corner. Returns nullopt
// for a point exactly above or below the overview's centre.
std::optional<Vector3<float>> RotationTowardHemispherePoint(const PickedPoint& point,
                                                            float fieldOfView);

// Returns the rotation with which a small view looks at a point of the panorama strip. The strip
// fills the lower third of the window and shows 360 degrees.
Vector3<float> RotationTowardPanoramaPoint(const PickedPoint& point);

// Return the rotation with which a small view looks at a point of the fisheye picture, for a camera
// on the ceiling and for a camera on a wall. The point is measured from the centre of the lens
// circle, in units of the circle's radius, with y pointing down.
Vector3<float> CeilingCameraRotationToward(Vector2<float> lensPoint, float fieldOfView);
Vector3<float> WallCameraRotationToward(Vector2<float> lensPoint, float fieldOfView);

// Returns the rotation with which a view of a two-lens camera looks in a direction of the scene. In
// "direction", x points to the right, y ahead and z up.
Vector3<float> TwoLensCameraRotationToward(Vector3<float> direction);

// Return the outline of the area that a small view with this rotation shows. The first function
// returns the outline on the round overview, the second one the outline on the panorama strip.
FrameExtent GetViewOutlineOnHemisphere(Vector3<float> rotation, float fieldOfView, float aspect);
FrameExtent GetViewOutlineOnPanorama(Vector3<float> rotation, float fieldOfView, float aspect);
