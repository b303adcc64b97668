// A loading indicator: the logo with a bright band of light that sweeps across it.
#pragma once

#include "base/clock.h"
#include "render/overlays/loading_indicator.h"

// The logo is visible only between StartAnimation and StopAnimation.
class ImageLoading : public LoadingIndicator {
 public:
  explicit ImageLoading(float aspect);

  // Sets the width of the band of light, and the position of the middle of its path, measured from
  // the framebuffer's left edge. Both are in pixels.
  void SetTextureWH(int bandWidth, int pathMiddle);

  void DrawSelf(int pass) override;
  void StartAnimation() override;
  void StopAnimation() override { isRunning_ = false; }

 private:
  void UploadUniforms() override;

  const gl::Uniform width_{program_, "texwidth"};
  const gl::Uniform left_{program_, "texleft"};
  const gl::Uniform lightPosition_{program_, "lightpos"};
  int bandWidth_ = 1;
  int pathMiddle_ = 0;
  bool isRunning_ = false;
  base::Clock::time_point started_;
};
