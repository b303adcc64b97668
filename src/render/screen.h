// A picture with the decorations of a video view: a border, a text strip, a loading indicator and
// outline frames. Each is made when it is first asked for.
#pragma once

#include <memory>
#include <vector>

#include "render/overlays/loading_indicator.h"
#include "render/overlays/picture_border.h"
#include "render/parametric_surface.h"

class IFrameDraw;
class NormalPlay;

class BaseScreen : public ParametricSurface {
 public:
  ~BaseScreen() override;

  // kDrawSelectionMark draws the border too.
  void DrawSelf(int pass) override;
  void ResetPosition() override;

  // The loading indicator: a ring, unless another one is given before the start.
  void SetLoading(std::unique_ptr<LoadingIndicator> indicator);
  void StartAnimation();
  void StopAnimation();
  // While something moves the picture, the indicator isn't drawn.
  void SetIsAnimation(bool on) { isAnimation_ = on; }

  // The text strip.
  void LoadOSDTexture(int width, int height, GLenum format, const void* pixels);
  void LoadOSDTexture(const gl::PicturePlanes& planes);
  void SetOSDTexture(const gl::Picture& picture);
  void ShowOSD(bool on) { showOSD_ = on; }

  // Outline frames stay their owners'.
  void AddFrame(IFrameDraw* frame) { frames_.push_back(frame); }
  void UpdateFrame(float lowElevation, float highElevation, float startAzimuth, float endAzimuth,
                   int index);
  void ShowFrame(bool on) { showFrames_ = on; }

  // The border has the colour of a texture, one for a selected screen and one for others.
  void SetBorderColor(unsigned selectedTexture, unsigned normalTexture);
  void SetSelected(bool on) { selected_ = on; }

 protected:
  // The fragment shader is one for gl::PictureShader.
  BaseScreen(float zoom, float aspect, const char* vertexShader, const char* fragmentShader,
             gl::Mesh mesh = {});

  // Where the border stands: around the view's middle.
  virtual MXMatrix4 BorderPlace() const { return ModelView({0, 0, -1.8725f}, {}, {1, 1, 1}); }

  bool IsAnimation() const { return isAnimation_; }

 private:
  NormalPlay& OSD();
  void DrawBorder();

  std::unique_ptr<LoadingIndicator> loading_;
  bool loads_ = false;
  bool isAnimation_ = false;

  std::unique_ptr<NormalPlay> osd_;
  bool showOSD_ = true;

  std::vector<IFrameDraw*> frames_;
  bool showFrames_ = false;

  std::unique_ptr<PictureBorder> border_;
  bool selected_ = false;
  unsigned selectedBorder_ = 0;
  unsigned normalBorder_ = 0;
};
