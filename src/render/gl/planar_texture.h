#pragma once

#include "render/gl/picture.h"
#include "render/gl/texture.h"

namespace gl {

// A picture in main memory as video decoders deliver it, with 8 bits per sample. planes[0] is the
// luma. The two chroma components U and V have half the picture's width and height, rounded up.
// They are in planes[1] and planes[2]; if planes[2] is null, they alternate in planes[1].
struct PicturePlanes {
  int width;
  int height;
  const void* planes[3];
  // The number of bytes from one row to the next, first for the luma and then for the chroma
  // planes. 0 means that the rows have no padding. Load reads the padding too, so it must exist
  // even after the last row.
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
