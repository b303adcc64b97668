// Where a picture lies on the GPU: in one texture, or in a plane of brightness and one or two planes
// of colour, as video decoders give it.
#pragma once

#include <GLES2/gl2.h>

#include "render/gl/vector.h"

namespace gl {

// How brightness and colour become red, green and blue. Streams name their own; this is BT.601.
struct YuvColours {
  float red = 0.299f;  // weight in the brightness
  float blue = 0.114f;
  bool fullRange = false;  // else the brightness runs from 16 to 235

  friend bool operator==(const YuvColours&, const YuvColours&) = default;
};

struct Picture {
  Picture() = default;  // none
  Picture(GLuint texture) : textures{texture} {}
  Picture(GLuint y, GLuint cbcr) : textures{y, cbcr}, count(2) {}
  Picture(GLuint y, GLuint u, GLuint v) : textures{y, u, v}, count(3) {}

  explicit operator bool() const { return textures[0] != 0; }

  GLuint textures[3] = {};
  int count = 1;

  // Of planes only:
  YuvColours colours;
  // Decoders pad their rows. The part of the planes that the picture has, and where its last column
  // lies in them: 1 without padding.
  float brightnessWidth = 1;
  Vector2<float> colourSize{1, 1};
  float lastBrightness = 1, lastColour = 1;
};

}  // namespace gl
