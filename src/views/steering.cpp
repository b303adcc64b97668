#include "views/steering.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr float kPi = std::numbers::pi_v<float>;
float Degrees(float radians) {
  return radians / kPi * 180;
}

// The pan angle at which a small view looks at the left edge of the panorama.
constexpr float kPanoramaLeft = 90;

constexpr float kBeyondRim = 180;

// Returns the angle between the lens axis and what the lens shows at this point, in degrees.
float FromAxis(Vector2<float> onLens) {
  return 2 * Degrees(std::asin(std::min(onLens.Length(), 1.0f) / std::numbers::sqrt2_v<float>));
}

// Returns the rotation of a view that looks in a direction of the picture (y points down), at this
// angle from the lens axis.
Vector3<float> LookDown(Vector2<float> side, float fromAxis, float fieldOfView) {
  constexpr int kBelowThePoint = 12;
  const float limit = 90 - fieldOfView / 2;
  float tilt = fromAxis;
  if (tilt > limit) {
    tilt = limit;
  } else if (tilt >= fieldOfView / 2) {
    tilt += kBelowThePoint;
  }
  float pan = Degrees(std::atan2(-side.y, side.x));
  if (pan < 0) pan += 360;
  return {tilt, 0, pan - 90};
}

}  // namespace

float FieldOfView(float viewAngle, float zoom) {
  return static_cast<float>(viewAngle - 100 * (zoom - 1) * 8 / 55.0);
}

std::optional<Vector3<float>> SteerOnHemisphere(const PickedPoint& point, float fieldOfView) {
  const float radius = point.height / 3;
  const float dx = point.x - point.width / 3;
  const float dy = point.y - radius;
  if (dx == 0) return std::nullopt;
  const float distance = std::hypot(dx, dy) / radius;
  const float fromAxis = distance > 1 ? kBeyondRim : Degrees(std::asin(distance));
  return LookDown({dx, dy}, fromAxis, fieldOfView);
}

Vector3<float> SteerOnPanorama(const PickedPoint& point) {
  const float third = point.height / 3;
  // A drag that began on the strip may have left it, so limit the point to the strip.
  const float down = std::clamp((point.y - 2 * third) / third, 0.0f, 1.0f);
  return {100 - down * 90, 0, kPanoramaLeft - point.x / point.width * 360};
}

Vector3<float> FollowFromCeiling(Vector2<float> onLens, float fieldOfView) {
  return LookDown(onLens, FromAxis(onLens), fieldOfView);
}

Vector3<float> FollowFromWall(Vector2<float> onLens, float fieldOfView) {
  const float fromAxis = std::min(FromAxis(onLens), 90 - fieldOfView / 2) * kDegree;
  onLens.Normalize();
  const float right = onLens.x * std::sin(fromAxis);
  const float down = onLens.y * std::sin(fromAxis);
  return {-Degrees(std::asin(down)), -Degrees(std::atan2(right, std::cos(fromAxis))), 0};
}

Vector3<float> FollowAround(Vector3<float> direction) {
  direction.Normalize();
  return {Degrees(std::asin(direction.z)), 180 - Degrees(std::atan2(direction.x, direction.y)), 0};
}

FrameExtent FrameOnHemisphere(Vector3<float> rotation, float fieldOfView, float aspect) {
  const float top = 90 - rotation.x - fieldOfView / 2;
  const float left = rotation.z + 90 - fieldOfView * aspect / 2;
  return {top, top + fieldOfView, left, left + fieldOfView * aspect};
}

FrameExtent FrameOnPanorama(Vector3<float> rotation, float fieldOfView, float aspect) {
  const float pitch = 90 - rotation.x;
  const float azimuth = kPanoramaLeft - rotation.z;
  return {pitch - fieldOfView / 2, pitch + fieldOfView / 2, azimuth - fieldOfView * aspect / 2,
          azimuth + fieldOfView * aspect / 2};
}
