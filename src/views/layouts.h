// What a window can show: each layout is a number of sub-views of one camera picture.
#pragma once

#include <vector>

#include "render/parametric_surface.h"
#include "render/projections/projection.h"

// Where a sub-view stands, in twelfths of the window from its lower left corner. It may reach
// beyond the window; what does isn't seen.
struct TwelfthRect {
  int x = 0;
  int y = 0;
  int width = 12;
  int height = 12;
};

struct SubView {
  VertexType type;
  TwelfthRect rect;
  Transform oneLens;  // how the view begins; transform set 1 always begins empty
  Transform twoLenses;
  // Looks down into the scene at an angle that follows the window's view angle.
  bool tilted = false;
  // An overview: it shows where the selected sub-view looks, and a click on it steers that one.
  bool overview = false;
};

// What the mark of a selected window stands around.
enum class Marked { kNothing, kWindow, kSubView };

struct ViewLayout {
  int id;
  Marked marked;
  std::vector<SubView> views;
  bool drawn = true;  // some can only be moved
};

enum LayoutId {
  kPlainPicture = 0,
  kHemisphere = 1,
  kCylinder = 2,
  kExpanded = 3,
  kTwoStrips = 4,
  kFourViews = 5,
  kTwoViews = 6,
  kTwoViewsAndStrip = 7,
  kFiveViewsAndOverview = 8,
  kTiltedHemisphere = 9,
  kTwoViewsStripAndOverview = 10,
  kPanorama = 12,
  kSphere = 14,
  kCone = 16,
};
constexpr int kLastLayoutId = 17;
constexpr int kMaxSubViews = 6;

// Null for the ids without a layout, which are accepted all the same.
const ViewLayout* FindLayout(int id);
