#pragma once

#include "render/gl/picture.h"
#include "render/gl/texture.h"

namespace gl {

// A picture as video decoders give it, 8 bits a sample: its brightness, and two colours at half the
// width and height, rounded up. They have a plane each, or share the second one in turn.
struct PicturePlanes {
  int width;
  int height;
  const void* planes[3];
  // Bytes from row to row, of the first plane and of the others; 0: without gaps. Rows are read to
  // their ends, also the last one.
  int strides[2] = {};
  YuvColours colours = {};
};

// The textures that such pictures are loaded into.
class PlanarTexture {
 public:
  void Load(const PicturePlanes& planes);

  // Good as long as this object; none before the first load.
  const Picture& picture() const { return picture_; }

 private:
  Texture textures_[3];
  Picture picture_;
};

}  // namespace gl
