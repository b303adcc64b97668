// Refers to a picture on the GPU. The picture is stored either in one RGB texture, or in separate
// planes, as video decoders deliver it: one texture for the brightness (luma) and one or two
// textures for the colour (chroma).
#pragma once

#include <GLES2/gl2.h>

#include "render/gl/vector.h"

namespace gl {

// Defines how luma and chroma are converted to red, green and blue. A video stream states which
// values it uses. The defaults are those of the BT.601 standard.
struct YuvColourSpace {
  float redWeight = 0.299f;   // how much red contributes to the luma
  float blueWeight = 0.114f;  // how much blue contributes to the luma
  bool fullRange = false;     // if true, luma goes from 0 to 255, otherwise from 16 to 235

  friend bool operator==(const YuvColourSpace&, const YuvColourSpace&) = default;
};

struct Picture {
  Picture() = default;  // no picture
  Picture(GLuint texture) : textures{texture} {}
  Picture(GLuint y, GLuint cbcr) : textures{y, cbcr}, textureCount(2) {}
  Picture(GLuint y, GLuint u, GLuint v) : textures{y, u, v}, textureCount(3) {}

  explicit operator bool() const { return textures[0] != 0; }

  GLuint textures[3] = {};
  int textureCount = 1;

  // The members below are used only for pictures in separate planes. The rows of these textures can
  // end with padding, which must not be shown.

  YuvColourSpace colourSpace;
  float lumaWidth = 1;              // the picture's width as a fraction of the luma texture's width
  Vector2<float> chromaSize{1, 1};  // the picture's size as fractions of a chroma texture's size
  // The largest x coordinates that may be read from the luma texture and the chroma textures.
  float lastLumaColumn = 1, lastChromaColumn = 1;
};

}  // namespace gl
