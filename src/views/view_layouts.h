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

constexpr int kMaxSubViews = 6;

// What the mark of a selected window stands around.
enum class Marked { kNothing, kWindow, kSubView };

// How a drag moves a view. Cameras with two lenses or on a wall may have another style than the one
// of their layout; see Gestures.
enum class DragStyle {
  kNone,
  kPlain,      // the picture is moved within the window
  kFree,       // turned in any direction
  kWall,       // turned up, down and sideways between limits
  kCeiling,    // tilted between limits, and spun about the lens axis
  kTilted,     // the same without the limits
  kSmallView,  // as kCeiling, and let go it turns on in another way
  kSolid,      // a cylinder or a cone is spun, pulled flat or round
  kPanorama,   // moved sideways
};

enum class WheelStyle {
  kNone,
  kPlain,       // enlarges
  kHemisphere,  // comes nearer, then enlarges
  kSmallView,   // enlarges the sub-view under the pointer
  kPanorama,    // between two sizes
  kSphere,      // the same, and it can also move away
};

// How a view keeps moving when the page asks for it.
enum class CruiseStyle {
  kNone,
  kHemisphere,  // turns; for a camera on a wall from side to side
  kTurn,        // turns each of the turning sub-views, on a ceiling about the lens axis
  kSlide,       // moves the picture over every sub-view
};

struct ViewLayout {
  // One of several sub-views is chosen by a press.
  bool HasChoice() const { return views.size() > 1 && !together; }

  int id;
  Marked marked;
  DragStyle drag = DragStyle::kNone;
  bool together = false;  // a drag moves all sub-views at once
  WheelStyle wheel = WheelStyle::kNone;
  CruiseStyle cruise = CruiseStyle::kNone;
  int turning = 0;             // so many sub-views, the first ones, can cruise or follow what moves
  int steered = kMaxSubViews;  // the overview steers so many sub-views, the first ones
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
constexpr int kLastPageLayout = kTiltedHemisphere;  // pages choose among those up to here
constexpr int kLastLayoutId = 17;

// Null for the ids without a layout, which are accepted all the same.
const ViewLayout* FindLayout(int id);
