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

  // Draws the border for kDrawSelectionMark, else marks the outline frame of that number.
  void DrawSelf(int pass) override;
  bool NeedDraw() override;
  void SetPosition(Vector3<float> position, bool set, int sub) override;
  void SetIsAnimation(int, bool on) override { isAnimation_ = on; }

  void StartAnimation(int) override;
  void StopAnimation(int) override;
  ISurface* GetLoading(int) override { return loading_.get(); }
  void LoadOSDTexture(int width, int height, unsigned format, void* pixels) override;
  void SetOSDTexture(unsigned texture) override;
  void ShowOSD(bool on) override { showOSD_ = on; }
  void PutInfo(unsigned texture, int) override;
  void ShowInfo(bool on) override { showInfo_ = on; }
  void AddFrame(IFrameDraw* frame) override { frames_.push_back(frame); }
  void UpdateFrame(float x, float y, float width, float height, int index, bool, bool) override;
  void ShowFrame(bool on) override { showFrames_ = on; }
  void SetBorderColor(unsigned selectedTexture, unsigned normalTexture) override;
  void SetSelected(bool on, int) override { selected_ = on; }
  int GetSelected(int) override { return selected_; }

 protected:
  using ParametricSurface::ParametricSurface;

 private:
  static gl::Lines Border(float aspect);
  void DrawBorder();
  NormalPlay& OSD();
  void PlaceInfo();

  bool isAnimation_ = false;
  std::unique_ptr<ISurface> loading_;
  bool loads_ = false;
  std::unique_ptr<NormalPlay> osd_;
  bool showOSD_ = true;
  std::unique_ptr<NormalPlay> info_;
  bool showInfo_ = false;
  std::vector<IFrameDraw*> frames_;  // their owner's
  bool showFrames_ = false;
  bool selected_ = false;
  unsigned selectedBorder_ = 0;
  unsigned normalBorder_ = 0;
  const gl::Lines border_ = Border(aspect_);
};
