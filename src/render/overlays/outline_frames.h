#pragma once

#include "render/overlays/line_figure.h"

// A red line figure over an overview that shows where a small view looks.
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

// What an outline frame encloses, in degrees.
struct FrameExtent {
  float lowElevation, highElevation, startAzimuth, endAzimuth;

  friend bool operator==(const FrameExtent&, const FrameExtent&) = default;
};

// On the dewarped hemisphere: a patch between two circles of latitude and two meridians.
class SixFrameDraw : public LineFigure, public IFrameDraw {
 public:
  SixFrameDraw(float radius, float lowElevation, float highElevation, float startAzimuth,
               float endAzimuth, float aspect);

  void UpdatePosition(float lowElevation, float highElevation, float startAzimuth,
                      float endAzimuth) override;
  void DrawSelf(int pass) override { LineFigure::DrawSelf(pass); }
  int GetFrameType() override { return 1; }
  void UpdateAspect(float aspect) override { LineFigure::UpdateAspect(aspect); }

 private:
  const float radius_;
  FrameExtent extent_;
};

// On the unrolled panorama, whatever its aspect: a rectangle. UpdatePosition takes pitch angles and
// azimuths of any turn.
class ExpandFrameDraw : public LineFigure, public IFrameDraw {
 public:
  ExpandFrameDraw(float lowElevation, float highElevation, float startAzimuth, float endAzimuth);

  void UpdatePosition(float lowPitch, float highPitch, float startAzimuth,
                      float endAzimuth) override;
  void DrawSelf(int pass) override { LineFigure::DrawSelf(pass); }
  int GetFrameType() override { return 0; }
  void UpdateAspect(float) override {}

 private:
  FrameExtent extent_;
};
