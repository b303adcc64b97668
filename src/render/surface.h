// The interface of everything that can be drawn, from a text strip to a camera's picture.
#pragma once

#include <limits>

#include "render/gl/picture.h"
#include "render/gl/vector.h"

// Pass this value to DrawSelf to draw the selection mark as well.
constexpr int kDrawSelectionMark = std::numeric_limits<int>::max();

class ISurface {
 public:
  virtual ~ISurface() = default;

  virtual void DrawSelf(int pass) = 0;

  virtual void SetPosition(Vector3<float> position) = 0;
  virtual void SetScale(Vector3<float> scale) = 0;
  virtual void setRotate(Vector3<float> degrees) = 0;

  // SetTexture sets the picture to show. SetNoVideoTexture sets a picture to show while there is no
  // video. The caller owns the textures and must not delete them while the surface uses them.
  virtual void SetTexture(const gl::Picture& picture) = 0;
  virtual void SetNoVideoTexture(const gl::Picture& picture) = 0;
};
