// A screen on a flat rectangle that shows an upright picture, with an information bar at its bottom.
#pragma once

#include "render/screen.h"

// A scale enlarges it.
class QuadScreen : public BaseScreen {
 public:
  ~QuadScreen() override;

  void DrawSelf(int pass) override;

  // A view of another shape: the rectangle keeps its height and its own shape changes along.
  void ReSetBuffer(float aspect);

  // Not shown while something moves the picture.
  void PutInfo(const gl::Picture& picture);
  void ShowInfo(bool on) { showInfo_ = on; }

 protected:
  // `height` is in a view about two units high, `centre` where it stands.
  QuadScreen(float height, float aspect, Vector2<float> centre, const char* vertexShader,
             const char* fragmentShader);

 private:
  void LoadTransform() override;
  MXMatrix4 BorderPlace() const override;

  const float height_;
  const Vector2<float> centre_;
  std::unique_ptr<NormalPlay> info_;
  bool showInfo_ = false;
};
