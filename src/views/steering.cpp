#include "views/steering.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr float kPi = std::numbers::pi_v<float>;
float Degrees(float radians) {
  return radians / kPi * 180;
}

// How far a small view is turned that looks where the panorama's left edge does.
constexpr float kPanoramaLeft = 90;

}  // namespace

float FieldOfView(float viewAngle, float zoom) {
  return static_cast<float>(viewAngle - 100 * (zoom - 1) * 8 / 55.0);
}

std::optional<Vector3<float>> SteerOnHemisphere(const PickedPoint& point, float fieldOfView,
                                                Vector3<float> rotation) {
  const float radius = point.height / 3;
  const float dx = point.x - point.width / 3;
  const float dy = point.y - radius;
  if (dx == 0) return std::nullopt;

  const float slope = Degrees(std::atan(dy / dx));
  const float pan = dx < 0 ? 180 - slope : dy > 0 ? 360 - slope : -slope;
  const float distance = std::hypot(dx, dy) / radius;
  const float limit = 90 - fieldOfView / 2;
  float tilt = distance > 1 ? 90 : 90 - Degrees(std::acos(distance));
  if (tilt > limit || distance > 1) {
    tilt = limit;
  } else if (tilt >= fieldOfView / 2) {
    constexpr float kBelowThePoint = 12;
    tilt += kBelowThePoint;
  }
  return Vector3<float>{tilt, rotation.y, pan - 90};
}

Vector3<float> SteerOnPanorama(const PickedPoint& point, Vector3<float> rotation) {
  const float third = point.height / 3;
  // A drag that began on the strip may leave it.
  const float down = std::clamp((point.y - 2 * third) / third, 0.0f, 1.0f);
  return {100 - down * 90, rotation.y, kPanoramaLeft - point.x / point.width * 360};
}

Vector3<float> SteerOnWall(const PickedPoint& point, float viewAngle, Vector3<float> rotation) {
  const float middle = point.height / 2;
  const float up = std::clamp((middle - point.y) / middle, -1.0f, 1.0f);
  const float angle = up < 0 ? Degrees(std::acos(-up)) : 180 - Degrees(std::acos(up));
  return {rotation.x, angle - viewAngle, rotation.z};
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
