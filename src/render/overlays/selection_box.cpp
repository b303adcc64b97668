#include "render/overlays/selection_box.h"

namespace {

// The eye's distance at which the view is two units high.
constexpr float kDistance = 1.7320508f;
// Just inside the outermost pixels of any viewport.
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
