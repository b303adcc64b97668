#pragma once

#include "render/screen.h"

// A flat rectangle that shows a picture: video, a text strip, a mark. `height` is its height in a
// view about two units high, (x, y) its centre.
//
// Transform set 1 looks at a part of the picture: scale.x is the zoom, from 1 up, and position.x
// and .y move the part, which never leaves the picture.
class NormalPlay : public BaseScreen {
 public:
  NormalPlay(float height, float aspect, float x, float y, SurfaceOwner* owner);

  void ResetPosition() override;
  void SetPosition(Vector3<float> position, bool set, int sub) override;
  void SetScale(Vector3<float> scale, bool set, int sub) override;

 private:
  void LoadUniforms() override;

  const gl::Uniform zoom_{program_, "aZoom"};
  const gl::Uniform offset_{program_, "aOffset"};
};
