// A flat rectangle that shows a picture and, if wanted, an information bar at the bottom.
#pragma once

#include "render/screen.h"

// SetScale enlarges the rectangle. (For most other surfaces it narrows the field of view.)
class QuadScreen : public BaseScreen {
 public:
  ~QuadScreen() override;

  void DrawSelf(int pass) override;

  // Adapts the rectangle to a view with another aspect ratio. Its height stays the same, and its
  // width becomes height x aspect.
  void ReSetBuffer(float aspect);

  // PutInfo sets the picture of the information bar; an empty picture removes the bar. ShowInfo
  // shows or hides the bar. During an animation (see SetIsAnimation) the bar is always hidden.
  void PutInfo(const gl::Picture& infoBarPicture);
  void ShowInfo(bool isInfoBarVisible) { showInfo_ = isInfoBarVisible; }

 protected:
  // A rectangle of height 2 fills the view. `centre` is the position of the rectangle's centre in
  // the view: {0, 0} is the middle, {1, 1} the top right corner.
  QuadScreen(float height, float aspect, Vector2<float> centre, const char* vertexShader,
             const char* fragmentShader);

 private:
  void UploadTransform() override;
  MXMatrix4 BorderModelViewMatrix() const override;

  const float height_;
  const Vector2<float> centre_;
  std::unique_ptr<NormalPlay> infoBar_;
  bool showInfo_ = false;
};
