#include "render/overlays/line_figure.h"

#include <utility>

const char LineFigure::kRed[] = GLSL_PRECISION R"(
void main() {
  gl_FragColor = vec4(1.0, 0.0, 0.0, 1.0);
}
)";

LineFigure::LineFigure(float zoom, float aspect, float lineWidth, const char* fragmentShader,
                       gl::Lines lines)
    : ParametricSurface(zoom, aspect, kPlainVertexShader, fragmentShader),
      lines_(std::move(lines)),
      lineWidth_(lineWidth) {}
