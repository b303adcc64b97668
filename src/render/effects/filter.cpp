#include "render/effects/filter.h"

#include <cmath>

FilterBase::FilterBase(const char* vertexShader, const char* fragmentShader, float aspect)
    : ParametricSurface(kPlainScreen, -2.74f, aspect, vertexShader, fragmentShader,
                        gl::Quad(2, aspect)) {}

bool FilterBase::LoadTexture(int width, int height, unsigned format, void* pixels, int index) {
  pictureWidth_ = width;
  return ParametricSurface::LoadTexture(width, height, format, pixels, index);
}

void FilterBase::LoadUniforms() {
  width_.Set(float(pictureWidth_));
  lightPosition_.Set(std::fmod(transforms_[1].position.x, 5.0f));
}
