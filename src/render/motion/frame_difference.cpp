#include "render/motion/frame_difference.h"

#include <cstdint>

namespace {

// The texture unit for the previous picture, of which only one pixel per block is stored. Units 0
// to 2 are for the new picture.
constexpr int kPreviousSamplesUnit = 3;

// Draws one pixel for each block. The pixel has the colour of the block's top left corner, and its
// alpha is 1 if the block has changed, otherwise 0.
const char kFragmentShader[] = R"(
uniform sampler2D sPrevTexture;
varying vec2 vTextureCoord;

const float BLOCKS = 50.0;

void main() {
  vec3 now = colourAt(floor(vTextureCoord * BLOCKS) / BLOCKS).rgb;
  vec3 before = texture2D(sPrevTexture, gl_FragCoord.xy / BLOCKS).rgb;
  float brighter = dot(now - before, vec3(0.299, 0.587, 0.114));
  gl_FragColor = vec4(now, abs(brighter) > 0.07 ? 1.0 : 0.0);
}
)";

}  // namespace

FrameDifference::FrameDifference()
    : program_(gl::kFullViewportVertexShader, gl::AddPictureSampling(kFragmentShader)) {}

ChangedBlocks FrameDifference::CompareWithPreviousPicture(int width, int height, const void* rgba,
                                                          int window) {
  picture_.Load(width, height, GL_RGBA, rgba);
  return CompareWithPreviousPicture(picture_.name(), window);
}

ChangedBlocks FrameDifference::CompareWithPreviousPicture(const gl::Picture& picture, int window) {
  gl::Texture& before = previousSamples_[window];
  const bool first = before.name() == 0;
  if (first) before.Load(kMotionGridSize, kMotionGridSize, GL_RGBA, nullptr);

  blocks_.BindAndClear();
  program_.PrepareToDraw(picture);
  sPrevTexture_.UploadToShader(kPreviousSamplesUnit);
  glActiveTexture(GL_TEXTURE0 + kPreviousSamplesUnit);
  glBindTexture(GL_TEXTURE_2D, before.name());
  glActiveTexture(GL_TEXTURE0);
  quad_.Draw();

  struct Sample {
    uint8_t red, green, blue, changed;
  };
  std::array<std::array<Sample, kMotionGridSize>, kMotionGridSize> samples{};
  glReadPixels(0, 0, kMotionGridSize, kMotionGridSize, GL_RGBA, GL_UNSIGNED_BYTE, &samples);
  glBindTexture(GL_TEXTURE_2D, before.name());
  glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, kMotionGridSize, kMotionGridSize);
  glBindTexture(GL_TEXTURE_2D, 0);
  blocks_.Unbind();

  ChangedBlocks changed{};
  if (first) return changed;
  for (int row = 0; row < kMotionGridSize; row++) {
    for (int column = 0; column < kMotionGridSize; column++) {
      changed[row][column] = samples[row][column].changed == 255;
    }
  }
  return changed;
}
