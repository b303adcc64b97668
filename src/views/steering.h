// Calculates how to rotate a small view so that it looks at a certain point, and which outline on
// an overview shows where a small view looks. Angles are in degrees. Each rotation is complete: it
// replaces the view's present rotation.
#pragma once

#include <optional>

#include "render/overlays/outline_frames.h"
#include "render/parametric_surface.h"

// A point that was clicked, in pixels from the window's upper left corner, and the window's size.
struct PickedPoint {
  float x;
  float windowWidth;
  float y;
  float windowHeight;
};

// Returns the vertical field of view of a small view that is enlarged by "zoom".
float FieldOfView(float viewAngle, float zoom);

// Returns the rotation that looks at a point of the round overview. The overview takes up two
// thirds of the window's width and height, in the upper left corner. Returns nullopt for a point
// exactly above or below the overview's centre.
std::optional<Vector3<float>> RotationTowardHemispherePoint(const PickedPoint& point,
                                                            float fieldOfView);

// Returns the rotation that looks at a point of the panorama strip. The strip fills the lower third
// of the window and shows 360 degrees.
Vector3<float> RotationTowardPanoramaPoint(const PickedPoint& point);

// Return the rotation that looks at what a fisheye lens shows at a point, for a camera on the
// ceiling and for one on a wall. The point is measured from the middle of the lens circle, in units
// of the circle's radius, with y pointing down.
Vector3<float> CeilingCameraRotationToward(Vector2<float> lensPoint, float fieldOfView);
Vector3<float> WallCameraRotationToward(Vector2<float> lensPoint, float fieldOfView);

// Returns the rotation that looks in a direction, for a camera with two lenses. In the direction, x
// points to the right, y ahead and z up.
Vector3<float> TwoLensCameraRotationToward(Vector3<float> direction);

// Return the outline that shows where a small view with this rotation looks: on the round overview,
// and on the panorama strip.
FrameExtent ViewOutlineOnHemisphere(Vector3<float> rotation, float fieldOfView, float aspect);
FrameExtent ViewOutlineOnPanorama(Vector3<float> rotation, float fieldOfView, float aspect);
