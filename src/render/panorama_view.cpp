/*
 * Sets up two views of an equirectangular picture: one hands its projections to ProjectedView, the
 * other draws a textured sphere around the eye.
 */
#include "render/panorama_view.h"

#include <cmath>

namespace {

constexpr int kStep = 3;  // width and height of a mesh cell, in degrees

gl::Mesh WholeSphere(float radius) {
  return gl::Mesh(180 / kStep, 360 / kStep, [radius](int column, int row) -> gl::Vertex {
    // Latitude runs from 90 degrees (top, v = 0) to 270 (bottom, v = 1). Column 30 and row 0 give
    // latitude 180, hence the point (-radius, 0, 0) with the coordinates (0, 0.5).
    const float latitude = (90 + column * kStep) * kDegree;
    const float longitude = row * kStep * kDegree;
    return {{radius * std::cos(latitude) * std::cos(longitude), radius * std::sin(latitude),
             radius * std::cos(latitude) * std::sin(longitude)},
            {row * kStep / 360.0f, column * kStep / 180.0f}};
  });
}

}  // namespace

sphere::sphere(float size, float aspect) : ProjectedView(mapProjections, size, aspect) {}

worldmap_sphere::worldmap_sphere(float size, float aspect)
    : BaseScreen(0, aspect, kPlainVertexShader, kPictureFragmentShader, WholeSphere(size)) {}

void worldmap_sphere::UploadTransform() {
  const float viewAngle = window_ ? window_->viewAngle : 90;
  // A scale of 2 narrows 90 degrees to 45. scale.x must not be 0.
  UploadMatrices(PerspectiveProjection(viewAngle / transform_.scale.x, aspect_),
                 ModelViewMatrix(transform_.position + Vector3<float>{0, 0, zOffset_},
                                 transform_.rotation, {1, 1, 1}));
}
