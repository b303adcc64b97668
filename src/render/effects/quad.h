// A flat rectangle that shows a picture or a part of it. Used for video, text strips and marks.
#pragma once

#include "render/quad_screen.h"

class NormalPlay : public QuadScreen {
 public:
  // A rectangle of height 2 fills the view. `centre` is the position of the rectangle's centre in
  // the view: {0, 0} is the middle, {1, 1} the top right corner.
  NormalPlay(float height, float aspect, Vector2<float> centre = {});

  void ResetPosition() override;

  // Enlarges the picture within the rectangle, which then shows only a part of it. A zoom below 1
  // is ignored.
  void SetPictureZoom(float zoom);
  // Moves the visible part away from the picture's middle, by a fraction of the picture's width and
  // height. The visible part stays within the picture.
  void SetPicturePan(Vector2<float> pan);

 private:
  void UploadUniforms() override;

  float pictureZoom_ = 1;
  Vector2<float> pan_;
  const gl::Uniform zoom_{program_, "aZoom"};
  const gl::Uniform offset_{program_, "aOffset"};
};
