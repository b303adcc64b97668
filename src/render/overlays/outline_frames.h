// Red outlines over an overview picture. An outline marks the part of the picture that one of the
// sub-views shows.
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

// The part of the picture that an outline marks, as angles in degrees.
struct FrameExtent {
  float lowElevation, highElevation, startAzimuth, endAzimuth;

  friend bool operator==(const FrameExtent&, const FrameExtent&) = default;
};

class OutlineFrame : public LineFigure, public IFrameDraw {
 public:
  void DrawSelf(int pass) override { LineFigure::DrawSelf(pass); }
  void UpdateAspect(float aspect) override { LineFigure::UpdateAspect(aspect); }

 protected:
  OutlineFrame(float zOffset, float aspect, const FrameExtent& extent)
      : LineFigure(zOffset, aspect, 2, kRedFragmentShader), extent_(extent) {}

  FrameExtent extent_;  // DrawSelf draws the outline around this part of the picture

 private:
  virtual gl::Lines MakeOutline(const FrameExtent&) const = 0;
  void DrawShape() override;

  FrameExtent drawnExtent_{};  // the part of the picture that the lines in lines_ surround
};

// An outline on the hemisphere view. Its edges are parts of two circles of latitude and two
// meridians.
class SixFrameDraw : public OutlineFrame {
 public:
  SixFrameDraw(float radius, float lowElevation, float highElevation, float startAzimuth,
               float endAzimuth, float aspect);

  void UpdatePosition(float lowElevation, float highElevation, float startAzimuth,
                      float endAzimuth) override;
  int GetFrameType() override { return 1; }

 private:
  gl::Lines MakeOutline(const FrameExtent& extent) const override;

  const float radius_;
};

// A rectangular outline on the panorama view. The panorama always fills its view, so the outline
// doesn't depend on the view's aspect ratio.
class ExpandFrameDraw : public OutlineFrame {
 public:
  ExpandFrameDraw(float lowElevation, float highElevation, float startAzimuth, float endAzimuth);

  // "lowPitch" and "highPitch" say how far the outline's upper and lower edge are below the
  // panorama's upper edge, in degrees. The constructor, however, takes elevations, which are
  // measured from the panorama's lower edge. The azimuths may be outside the range from 0 to 360.
  void UpdatePosition(float lowPitch, float highPitch, float startAzimuth,
                      float endAzimuth) override;
  int GetFrameType() override { return 0; }
  void UpdateAspect(float) override {}

 private:
  gl::Lines MakeOutline(const FrameExtent& extent) const override;
};
