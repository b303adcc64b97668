#include "render/overlays/outline_frames.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kSegment = 3;  // length of each line in degrees of azimuth
constexpr float kMaxSegments = 2 * 360 / kSegment;

}  // namespace

void OutlineFrame::DrawShape() {
  if (extent_ != drawnExtent_) {
    lines_ = MakeOutline(extent_);
    drawnExtent_ = extent_;
  }
  LineFigure::DrawShape();
}

SixFrameDraw::SixFrameDraw(float radius, float lowElevation, float highElevation,
                           float startAzimuth, float endAzimuth, float aspect)
    : OutlineFrame(-3, aspect, {lowElevation, highElevation, startAzimuth, endAzimuth}),
      radius_(radius) {}

void SixFrameDraw::UpdatePosition(float lowElevation, float highElevation, float startAzimuth,
                                  float endAzimuth) {
  extent_ = {lowElevation, highElevation, startAzimuth, endAzimuth};
}

gl::Lines SixFrameDraw::MakeOutline(const FrameExtent& extent) const {
  const auto point = [this](float azimuth, float elevation) -> Vector3<float> {
    azimuth *= kDegree;
    elevation *= kDegree;
    return {radius_ * std::cos(azimuth) * std::cos(elevation),
            radius_ * std::sin(azimuth) * std::cos(elevation), -radius_ * std::sin(elevation)};
  };
  const auto [low, high, start, end] = extent;
  // When the sub-view that the outline marks is zoomed in far, `end` can be less than `start`.
  const float span = (end - start) / kSegment;
  const int segments = span > 0 ? int(std::min(span, kMaxSegments)) : 0;

  std::vector<Vector3<float>> points;
  for (const float elevation : {low, high}) {
    for (int i = 0; i < segments; i++) {
      points.push_back(point(start + kSegment * i, elevation));
      points.push_back(point(start + kSegment * (i + 1), elevation));
    }
  }
  // If `high` is above 90 degrees, the marked part extends beyond the pole, and the outline's two
  // sides cross.
  const float last = start + kSegment * segments;
  const bool overPole = high > 90;
  points.push_back(point(start, low));
  points.push_back(point(overPole ? last : start, high));
  points.push_back(point(last, low));
  points.push_back(point(overPole ? start : last, high));
  return gl::Lines(GL_LINES, points);
}

ExpandFrameDraw::ExpandFrameDraw(float lowElevation, float highElevation, float startAzimuth,
                                 float endAzimuth)
    : OutlineFrame(-2.74f, 1, {lowElevation, highElevation, startAzimuth, endAzimuth}) {}

void ExpandFrameDraw::UpdatePosition(float lowPitch, float highPitch, float startAzimuth,
                                     float endAzimuth) {
  float start = std::fmod(std::trunc(startAzimuth), 360.0f);
  float end = std::fmod(std::trunc(endAzimuth), 360.0f);
  const bool bothNegative = start < 0 && end < 0;
  if (start > end) {
    // The marked part crosses the panorama's left and right edge, where azimuth 360 meets 0. Mark
    // only the part on one side of this line.
    end = bothNegative ? end + 360 : 360;
    if (bothNegative) start = 0;
  } else if (bothNegative) {
    start += 360;
    end += 360;
  }
  extent_ = {70 - lowPitch, 70 - highPitch, std::max(start, 0.0f), end};
}

gl::Lines ExpandFrameDraw::MakeOutline(const FrameExtent& extent) const {
  // The panorama shows azimuths 0 to 360 and elevations 0 to 70.
  const float left = (extent.startAzimuth - 180) / 180;
  const float right = (extent.endAzimuth - 180) / 180;
  const float low = (extent.lowElevation - 35) / 35;
  const float high = (extent.highElevation - 35) / 35;
  return gl::Lines(GL_LINE_LOOP,
                   {{left, low, 1}, {right, low, 1}, {right, high, 1}, {left, high, 1}});
}
