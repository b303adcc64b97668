// Turning a small view toward a point that was picked on an overview, and the frame that shows on
// the overview where a small view looks. Pure geometry; angles in degrees, points in pixels from
// the window's upper left corner. Nothing is left of how the view was turned before.
#pragma once

#include <optional>

#include "render/overlays/outline_frames.h"
#include "render/parametric_surface.h"

struct PickedPoint {
  float x;
  float width;  // of the window
  float y;
  float height;
};

// The vertical field of view of a small view at its present zoom.
float FieldOfView(float viewAngle, float zoom);

// The round overview stands in the upper left two thirds of the window. Nothing straight above and
// below its centre.
std::optional<Vector3<float>> SteerOnHemisphere(const PickedPoint& point, float fieldOfView);

// The panorama strip covers the lower third, 360 degrees across.
Vector3<float> SteerOnPanorama(const PickedPoint& point);

// Toward what a fisheye lens shows at a point, in radii from the middle of its circle, y down.
Vector3<float> FollowFromCeiling(Vector2<float> onLens, float fieldOfView);
Vector3<float> FollowFromWall(Vector2<float> onLens, float fieldOfView);

// With two lenses: toward a direction of the scene, x to the right, y ahead, z up.
Vector3<float> FollowAround(Vector3<float> direction);

FrameExtent FrameOnHemisphere(Vector3<float> rotation, float fieldOfView, float aspect);
FrameExtent FrameOnPanorama(Vector3<float> rotation, float fieldOfView, float aspect);
