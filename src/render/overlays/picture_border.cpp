/*
 * Draws a rectangle of four lines in a single colour, which the fragment shader reads from the
 * middle of the given texture.
 */
#include "render/overlays/picture_border.h"

namespace {

const char kVertexShader[] = R"(
attribute vec4 vPosition;
uniform mat4 projection;
uniform mat4 modelView;

void main() {
  gl_Position = projection * modelView * vPosition;
}
)";

const char kFragmentShader[] = R"(
void main() {
  gl_FragColor = colourAt(vec2(0.5));
}
)";

}  // namespace

PictureBorder::PictureBorder()
    : program_(kVertexShader, gl::AddPictureSampling(kFragmentShader)),
      lines_(GL_LINE_LOOP,
             {{-0.5f, -0.5f, 1}, {0.5f, -0.5f, 1}, {0.5f, 0.5f, 1}, {-0.5f, 0.5f, 1}}) {}

void PictureBorder::DrawBorder(const MXMatrix4& projection, MXMatrix4 modelView, float aspect,
                               unsigned colourTexture) {
  if (!program_.PrepareToDraw(colourTexture)) return;
  // The scale acts on the corners before the caller's transform: with aspect 1.5, x runs from
  // -0.75 to 0.75. modelView is a copy, so the caller's matrix stays unchanged.
  mxScale(&modelView, aspect, 1, 1);
  projection_.UploadToShader(projection);
  modelView_.UploadToShader(modelView);
  lines_.Draw(2);
  glBindTexture(GL_TEXTURE_2D, 0);
}
