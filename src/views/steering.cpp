#include "views/steering.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr float kPi = std::numbers::pi_v<float>;
float ToDegrees(float radians) {
  return radians / kPi * 180;
}

// A sub-view looks at the left edge of the panorama if its rotation.z is this angle.
constexpr float kPanoramaLeftEdgePan = 90;

constexpr float kAngleBeyondRim = 180;

// Returns the angle between the lens axis and the direction that the lens shows at this point, in
// degrees.
float AngleFromLensAxis(Vector2<float> lensPoint) {
  return 2 *
         ToDegrees(std::asin(std::min(lensPoint.Length(), 1.0f) / std::numbers::sqrt2_v<float>));
}

// Returns the rotation with which a view looks at a point of the picture. "direction" points from
// the picture's centre to the point, with y pointing down. "angleFromAxis" is 0 in the picture's
// centre and 90 degrees at the edge of the lens circle.
Vector3<float> CeilingCameraRotation(Vector2<float> direction, float angleFromAxis,
                                     float fieldOfView) {
  constexpr int kTiltPastPoint = 12;
  const float maxTilt = 90 - fieldOfView / 2;
  float tilt = angleFromAxis;
  if (tilt > maxTilt) {
    tilt = maxTilt;
  } else if (tilt >= fieldOfView / 2) {
    tilt += kTiltPastPoint;
  }
  float pan = ToDegrees(std::atan2(-direction.y, direction.x));
  if (pan < 0) pan += 360;
  return {tilt, 0, pan - 90};
}

}  // namespace

float ZoomedFieldOfView(float viewAngle, float zoom) {
  return static_cast<float>(viewAngle - 100 * (zoom - 1) * 8 / 55.0);
}

std::optional<Vector3<float>> RotationTowardHemispherePoint(const PickedPoint& point,
                                                            float fieldOfView) {
  const float radius = point.windowHeight / 3;
  const float dx = point.x - point.windowWidth / 3;
  const float dy = point.y - radius;
  if (dx == 0) return std::nullopt;
  const float distance = std::hypot(dx, dy) / radius;
  const float fromAxis = distance > 1 ? kAngleBeyondRim : ToDegrees(std::asin(distance));
  return CeilingCameraRotation({dx, dy}, fromAxis, fieldOfView);
}

Vector3<float> RotationTowardPanoramaPoint(const PickedPoint& point) {
  const float third = point.windowHeight / 3;
  // A drag that began on the strip may have left it, so limit the point to the strip.
  const float down = std::clamp((point.y - 2 * third) / third, 0.0f, 1.0f);
  return {100 - down * 90, 0, kPanoramaLeftEdgePan - point.x / point.windowWidth * 360};
}

Vector3<float> CeilingCameraRotationToward(Vector2<float> lensPoint, float fieldOfView) {
  return CeilingCameraRotation(lensPoint, AngleFromLensAxis(lensPoint), fieldOfView);
}

Vector3<float> WallCameraRotationToward(Vector2<float> lensPoint, float fieldOfView) {
  const float fromAxis = std::min(AngleFromLensAxis(lensPoint), 90 - fieldOfView / 2) * kDegree;
  lensPoint.Normalize();
  const float right = lensPoint.x * std::sin(fromAxis);
  const float down = lensPoint.y * std::sin(fromAxis);
  return {-ToDegrees(std::asin(down)), -ToDegrees(std::atan2(right, std::cos(fromAxis))), 0};
}

Vector3<float> TwoLensCameraRotationToward(Vector3<float> direction) {
  direction.Normalize();
  return {ToDegrees(std::asin(direction.z)), 180 - ToDegrees(std::atan2(direction.x, direction.y)),
          0};
}

FrameExtent GetViewOutlineOnHemisphere(Vector3<float> rotation, float fieldOfView, float aspect) {
  const float top = 90 - rotation.x - fieldOfView / 2;
  const float left = rotation.z + 90 - fieldOfView * aspect / 2;
  return {top, top + fieldOfView, left, left + fieldOfView * aspect};
}

FrameExtent GetViewOutlineOnPanorama(Vector3<float> rotation, float fieldOfView, float aspect) {
  const float pitch = 90 - rotation.x;
  const float azimuth = kPanoramaLeftEdgePan - rotation.z;
  return {pitch - fieldOfView / 2, pitch + fieldOfView / 2, azimuth - fieldOfView * aspect / 2,
          azimuth + fieldOfView * aspect / 2};
}
