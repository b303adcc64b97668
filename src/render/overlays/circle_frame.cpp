/*
 * Draws a circle of radius 1 as a closed line, which the model matrix enlarges to radius_ without
 * new vertices.
 */
#include "render/overlays/circle_frame.h"

#include <cmath>
#include <numbers>

namespace {

constexpr int kSegments = 120;

gl::Lines UnitCircle() {
  std::vector<Vector3<float>> points;
  for (int i = 0; i < kSegments; i++) {
    const float angle = 2 * std::numbers::pi_v<float> * i / kSegments;
    points.push_back({std::cos(angle), std::sin(angle), 0});
  }
  return gl::Lines(GL_LINE_LOOP, points);
}

}  // namespace

CircleFrame::CircleFrame(float aspect)
    : LineFigure(-1.75, aspect, 2, kRedFragmentShader, UnitCircle()) {}

void CircleFrame::UploadTransform() {
  // At distance 1.75 and 60 degrees, the visible half height is 1.75 x tan 30 = 1.01, so radius 1
  // just fits.
  UploadMatrices(PerspectiveProjection(kDefaultViewAngle / transform_.scale.x, aspect_),
                 ModelViewMatrix(transform_.position + Vector3<float>{0, 0, zOffset_},
                                 transform_.rotation, {radius_, radius_, 1}));
}
