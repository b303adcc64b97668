#include "render/gl/planar_texture.h"

namespace gl {

// OpenGL ES 2 can't skip the padding at the end of rows. So the padding is copied too, and picture_
// says which part of the textures to show.
void PlanarTexture::Load(const PicturePlanes& planes) {
  const bool shared = planes.planes[2] == nullptr;
  const int columns = (planes.width + 1) / 2;
  const int rows = (planes.height + 1) / 2;
  const int bytes = shared ? 2 : 1;
  const auto orTight = [](int stride, int tight) { return stride > 0 ? stride : tight; };
  const int paddedWidth = orTight(planes.strides[0], planes.width);
  const int paddedColumns = orTight(planes.strides[1], columns * bytes) / bytes;

  textures_[0].Load(paddedWidth, planes.height, GL_LUMINANCE, planes.planes[0]);
  textures_[1].Load(paddedColumns, rows, shared ? GL_LUMINANCE_ALPHA : GL_LUMINANCE,
                    planes.planes[1]);
  if (!shared) textures_[2].Load(paddedColumns, rows, GL_LUMINANCE, planes.planes[2]);

  picture_ = shared ? Picture(textures_[0].name(), textures_[1].name())
                    : Picture(textures_[0].name(), textures_[1].name(), textures_[2].name());
  picture_.colourSpace = planes.colourSpace;
  picture_.lumaWidth = float(planes.width) / paddedWidth;
  picture_.chromaSize = {planes.width / 2.0f / paddedColumns, planes.height / 2.0f / rows};
  if (paddedWidth > planes.width) picture_.lastLumaColumn = (planes.width - 0.5f) / paddedWidth;
  if (paddedColumns > columns) picture_.lastChromaColumn = (columns - 0.5f) / paddedColumns;
}

}  // namespace gl
