// Red line figures over an overview that show where a small view looks.
#pragma once

#include "render/overlays/line_figure.h"

class IFrameDraw {
 public:
  virtual void UpdatePosition(float lowElevation, float highElevation, float startAzimuth,
                              float endAzimuth) = 0;
  virtual void DrawSelf(int pass) = 0;
  virtual int GetFrameType() = 0;
  virtual void UpdateAspect(float aspect) = 0;

 protected:
  ~IFrameDraw() = default;
};

// Angles in degrees.
struct FrameExtent {
  float lowElevation, highElevation, startAzimuth, endAzimuth;

  friend bool operator==(const FrameExtent&, const FrameExtent&) = default;
};

class OutlineFrame : public LineFigure, public IFrameDraw {
 public:
  void DrawSelf(int pass) override { LineFigure::DrawSelf(pass); }
  void UpdateAspect(float aspect) override { LineFigure::UpdateAspect(aspect); }

 protected:
  OutlineFrame(float zoom, float aspect, const FrameExtent& extent)
      : LineFigure(zoom, aspect, 2, kRed), extent_(extent) {}

  FrameExtent extent_;  // drawn from the next draw on

 private:
  virtual gl::Lines Outline(const FrameExtent&) const = 0;
  void DrawShape() override;

  FrameExtent drawnExtent_{};
};

// On the dewarped hemisphere: a patch between two circles of latitude and two meridians.
class SixFrameDraw : public OutlineFrame {
 public:
  SixFrameDraw(float radius, float lowElevation, float highElevation, float startAzimuth,
               float endAzimuth, float aspect);

  void UpdatePosition(float lowElevation, float highElevation, float startAzimuth,
                      float endAzimuth) override;
  int GetFrameType() override { return 1; }

 private:
  gl::Lines Outline(const FrameExtent& extent) const override;

  const float radius_;
};

// On the unrolled panorama: a rectangle, which fits the panorama at any aspect.
class ExpandFrameDraw : public OutlineFrame {
 public:
  ExpandFrameDraw(float lowElevation, float highElevation, float startAzimuth, float endAzimuth);

  // Takes the pitch of the small view's lower and upper edge, and azimuths of any turn.
  void UpdatePosition(float lowPitch, float highPitch, float startAzimuth,
                      float endAzimuth) override;
  int GetFrameType() override { return 0; }
  void UpdateAspect(float) override {}

 private:
  gl::Lines Outline(const FrameExtent& extent) const override;
};
