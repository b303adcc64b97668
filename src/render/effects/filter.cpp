/*
 * Draws a picture with the caller's shaders and gives them the picture's width and a light
 * position that stays between -5 and 5.
 */
#include "render/effects/filter.h"

#include <cmath>

FilterBase::FilterBase(std::string vertexShader, std::string fragmentShader, float aspect)
    : ParametricSurface(-2.74f, aspect, std::move(vertexShader), std::move(fragmentShader),
                        gl::Quad(2, aspect)) {}

void FilterBase::LoadTexture(int width, int height, GLenum format, const void* pixels) {
  pictureWidth_ = width;
  ParametricSurface::LoadTexture(width, height, format, pixels);
}

void FilterBase::LoadTexture(const gl::PicturePlanes& planes) {
  pictureWidth_ = planes.width;
  ParametricSurface::LoadTexture(planes);
}

void FilterBase::UploadUniforms() {
  width_.UploadToShader(float(pictureWidth_));
  // fmod keeps the sign: 12 becomes 2, but -1 stays -1.
  lightPosition_.UploadToShader(std::fmod(position_, 5.0f));
}
