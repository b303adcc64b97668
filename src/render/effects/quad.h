// A flat rectangle that shows a picture, or a part of it: video, a text strip, a mark.
#pragma once

#include "render/quad_screen.h"

class NormalPlay : public QuadScreen {
 public:
  // See QuadScreen.
  NormalPlay(float height, float aspect, Vector2<float> centre = {});

  void ResetPosition() override;

  // Shows the 1/zoom part of the picture in its middle; less than 1 is refused.
  void SetPictureZoom(float zoom);
  // Moves that part, in picture sizes. It never leaves the picture.
  void SetPicturePan(Vector2<float> pan);

 private:
  void LoadUniforms() override;

  float pictureZoom_ = 1;
  Vector2<float> pan_;
  const gl::Uniform zoom_{program_, "aZoom"};
  const gl::Uniform offset_{program_, "aOffset"};
};
