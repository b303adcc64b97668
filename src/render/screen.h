#pragma once

#include <memory>
#include <vector>

#include "render/parametric_surface.h"

class NormalPlay;

// A picture with the decorations of a video view: a border, a text strip, an information bar, a
// loading indicator and outline frames. Each is made when it is first asked for.
class BaseScreen : public ParametricSurface {
 public:
  ~BaseScreen() override;

  // kDrawSelectionMark draws the border too, a number from 0 up marks that outline frame.
  void DrawSelf(int pass) override;
  // While something moves the picture, neither loading indicator nor information bar is drawn.
  void SetIsAnimation(int, bool on) override { isAnimation_ = on; }

  void StartAnimation(int) override;
  void StopAnimation(int) override;

  void LoadOSDTexture(int width, int height, unsigned format, void* pixels) override;
  void SetOSDTexture(unsigned texture) override;
  void ShowOSD(bool on) override { showOSD_ = on; }

  // Shown on a plain quad, once its loading indicator has been started.
  void PutInfo(unsigned texture, int) override;
  void ShowInfo(bool on) override { showInfo_ = on; }

  void AddFrame(IFrameDraw* frame) override { frames_.push_back(frame); }
  void UpdateFrame(float x, float y, float width, float height, int index, bool, bool) override;
  void ShowFrame(bool on) override { showFrames_ = on; }

  void SetBorderColor(unsigned selectedTexture, unsigned normalTexture) override;
  void SetSelected(bool on, int) override { selected_ = on; }
  int GetSelected(int) override { return selected_; }

 protected:
  BaseScreen(int screenMode, float aspect, const char* vertexShader, const char* fragmentShader,
             gl::Mesh mesh);

 private:
  static gl::Lines Border(float aspect);
  void MakeLoading();
  void DrawLoading();
  void DrawInfo();
  void DrawBorder();
  NormalPlay& OSD();

  bool isAnimation_ = false;

  std::unique_ptr<ISurface> loading_;  // the ring, or the logo with a light
  bool loads_ = false;

  std::unique_ptr<NormalPlay> osd_;
  bool showOSD_ = true;

  std::unique_ptr<NormalPlay> info_;
  bool showInfo_ = false;

  std::vector<IFrameDraw*> frames_;  // their owners'
  bool showFrames_ = false;

  const gl::Lines border_ = Border(aspect_);
  bool selected_ = false;
  unsigned selectedBorder_ = 0;
  unsigned normalBorder_ = 0;
};
