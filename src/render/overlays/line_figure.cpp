/*
 * Hands the shaders to ParametricSurface and keeps the lines, which DrawShape draws in place of
 * the base class's mesh, here left empty.
 */
#include "render/overlays/line_figure.h"

#include <utility>

const char LineFigure::kRedFragmentShader[] = GLSL_PRECISION R"(
void main() {
  gl_FragColor = vec4(1.0, 0.0, 0.0, 1.0);
}
)";

LineFigure::LineFigure(float zOffset, float aspect, float lineWidth, const char* fragmentShader,
                       gl::Lines lines)
    : ParametricSurface(zOffset, aspect, kPlainVertexShader, fragmentShader),
      lines_(std::move(lines)),
      lineWidth_(lineWidth) {}
