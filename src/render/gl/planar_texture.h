#pragma once

#include "render/gl/picture.h"
#include "render/gl/texture.h"

namespace gl {

// A picture in main memory as video decoders deliver it, with 8 bits per sample. planes[0] is the
// luma. planes[1] and planes[2] are the chroma components U and V, with half the width and height,
// rounded up. If planes[2] is null, planes[1] contains U and V alternately.
struct PicturePlanes {
  int width;
  int height;
  const void* planes[3];
  // The number of bytes from one row to the next, first for the luma and then for the chroma
  // planes. 0 means that the rows have no padding. The last row must have its padding too.
  int strides[2] = {};
  YuvColourSpace colourSpace = {};
};

// Copies pictures with separate planes into textures.
class PlanarTexture {
 public:
  void Load(const PicturePlanes& planes);

  // Returns the loaded picture, whose textures exist as long as this object. Returns an empty
  // picture before the first call of Load.
  const Picture& picture() const { return picture_; }

 private:
  Texture textures_[3];
  Picture picture_;
};

}  // namespace gl
