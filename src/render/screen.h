// A picture with the decorations of a video view: a border, a text strip, a loading indicator, and
// outlines that mark parts of the picture. Each decoration is created when it is first used.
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

  // Draws the picture with its decorations. The border is drawn only if `pass` is
  // kDrawSelectionMark.
  void DrawSelf(int pass) override;
  void ResetPosition() override;

  // SetLoading replaces the loading indicator, which is a rotating ring by default. StartAnimation
  // shows the indicator, StopAnimation hides it.
  void SetLoading(std::unique_ptr<LoadingIndicator> indicator);
  void StartAnimation();
  void StopAnimation();
  // Must be true while an animation moves the picture. The loading indicator is hidden then.
  void SetIsAnimation(bool isMovedByAnimation) { isMovedByAnimation_ = isMovedByAnimation; }

  // LoadOSDTexture and SetOSDTexture set the picture of the text strip (OSD). ShowOSD shows or
  // hides the strip.
  void LoadOSDTexture(int width, int height, GLenum format, const void* pixels);
  void LoadOSDTexture(const gl::PicturePlanes& planes);
  void SetOSDTexture(const gl::Picture& picture);
  void ShowOSD(bool isTextStripVisible) { showOSD_ = isTextStripVisible; }

  // Adds an outline that marks a part of the picture. The caller owns the outline, which must exist
  // as long as this surface.
  void AddFrame(IFrameDraw* outline) { frames_.push_back(outline); }
  // Changes which part of the picture an outline marks. All angles are in degrees. The outlines are
  // numbered from 0, in the order in which they were added. An unknown number is ignored.
  void UpdateFrame(float lowElevation, float highElevation, float startAzimuth, float endAzimuth,
                   int outlineIndex);
  void ShowFrame(bool areOutlinesVisible) { showFrames_ = areOutlinesVisible; }

  // The border takes its colour from the middle of one of these textures: the first one while the
  // surface is selected, otherwise the second one.
  void SetBorderColor(unsigned selectedColourTexture, unsigned normalColourTexture);
  void SetSelected(bool isSelected) { selected_ = isSelected; }

 protected:
  // The fragment shader can call the function "colourAt" that gl::AddPictureSampling describes. The
  // constructor adds this function to the shader.
  BaseScreen(float zOffset, float aspect, const char* vertexShader, const char* fragmentShader,
             gl::Mesh mesh = {});

  // Returns the border's model-view matrix. By default the border is centred in the view.
  virtual MXMatrix4 BorderModelViewMatrix() const {
    return ModelViewMatrix({0, 0, -1.8725f}, {}, {1, 1, 1});
  }

  bool IsMovedByAnimation() const { return isMovedByAnimation_; }

 private:
  NormalPlay& GetOrCreateOsdSurface();
  void DrawBorder();

  std::unique_ptr<LoadingIndicator> loadingIndicator_;
  bool isLoading_ = false;
  bool isMovedByAnimation_ = false;

  std::unique_ptr<NormalPlay> osd_;
  bool showOSD_ = true;

  std::vector<IFrameDraw*> frames_;
  bool showFrames_ = false;

  std::unique_ptr<PictureBorder> border_;
  bool selected_ = false;
  unsigned selectedBorder_ = 0;
  unsigned normalBorder_ = 0;
};
