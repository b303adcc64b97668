#include "render/overlays/selection_box.h"

namespace {

// At this distance from the eye, the visible area is exactly two units high.
constexpr float kDistance = 1.7320508f;
// Slightly less than 1, so that the lines are on the viewport's outermost pixels and not outside
// it.
constexpr float kEdge = 0.9999f;

const char kLightRed[] = GLSL_PRECISION R"(
void main() {
  gl_FragColor = vec4(0.9411, 0.3125, 0.3125, 1.0);
}
)";

}  // namespace

SelectedBox::SelectedBox()
    : LineFigure(
          -kDistance, 1, 1, kLightRed,
          gl::Lines(
              GL_LINE_LOOP,
              {{-kEdge, -kEdge, 0}, {kEdge, -kEdge, 0}, {kEdge, kEdge, 0}, {-kEdge, kEdge, 0}})) {}
