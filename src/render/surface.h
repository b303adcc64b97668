// What every drawable knows, from a text strip to a camera's picture.
#pragma once

#include <limits>

#include "render/gl/picture.h"
#include "render/gl/vector.h"

// Given to DrawSelf as its pass, it asks for the selection mark too.
constexpr int kDrawSelectionMark = std::numeric_limits<int>::max();

class ISurface {
 public:
  virtual ~ISurface() = default;

  virtual void DrawSelf(int pass) = 0;

  virtual void SetPosition(Vector3<float> position) = 0;
  virtual void SetScale(Vector3<float> scale) = 0;
  virtual void setRotate(Vector3<float> degrees) = 0;

  // The picture that it shows, and the one for when there is none. They stay their caller's.
  virtual void SetTexture(const gl::Picture& picture) = 0;
  virtual void SetNoVideoTexture(const gl::Picture& picture) = 0;
};
