// The layouts that a window can show. A layout arranges one or more sub-views, which all show the
// same camera picture.
#pragma once

#include <vector>

#include "render/parametric_surface.h"
#include "render/projections/projection.h"

// The position and size of a sub-view, in twelfths of the window's width and height, from the
// window's lower left corner. Parts of a sub-view that lie outside the window aren't visible.
struct TwelfthRect {
  int x = 0;
  int y = 0;
  int width = 12;
  int height = 12;
};

struct SubView {
  VertexType type;
  TwelfthRect rect;
  // The view's transform at the start, for cameras with one lens and with two lenses. This is
  // transform set 0; set 1 always starts as the identity.
  Transform oneLensTransform;
  Transform twoLensTransform;
  // With one lens, the view looks down into the scene. Its angle at the start depends on the
  // window's view angle.
  bool isTilted = false;
  // An overview marks where the selected sub-view looks. A click on the overview turns that
  // sub-view toward the clicked point.
  bool isOverview = false;
};

constexpr int kMaxSubViews = 6;

// Where the border that marks a selected window is drawn.
enum class SelectionMark { kNone, kAroundWindow, kAroundSubView };

// How a drag moves a view. Each layout has a style, but Gestures may use another one if the camera
// has two lenses or is mounted on a wall.
enum class DragStyle {
  kNone,
  kPlain,      // moves the picture within the window
  kFree,       // rotates the view in any direction
  kWall,       // rotates the view up, down and sideways, within limits
  kCeiling,    // tilts the view within limits, and spins it around the lens axis
  kTilted,     // like kCeiling, but tilts without limits
  kSmallView,  // like kCeiling, but with another animation after the release
  kSolid,      // spins a cylinder or cone; dragging up makes it flat, down makes it round
  kPanorama,   // moves the panorama sideways
};

enum class WheelStyle {
  kNone,
  kPlain,       // enlarges the picture
  kHemisphere,  // moves the view closer, then enlarges it
  kSmallView,   // enlarges the sub-view under the pointer
  kPanorama,    // changes the panorama's size between two limits
  kSphere,      // enlarges the sphere, or moves it away
};

// How the views of a layout keep moving after a page has started a cruise.
enum class CruiseStyle {
  kNone,
  kHemisphere,  // rotates the view; for a camera on a wall, from side to side
  kTurn,        // rotates each of the first "rotatableCount" sub-views
  kSlide,       // moves the picture sideways in every sub-view
};

struct ViewLayout {
  // Returns true if a click can select one of several sub-views.
  bool HasSelectableSubViews() const { return views.size() > 1 && !dragsAllSubViews; }

  int id;
  SelectionMark selectionMark;
  DragStyle dragStyle = DragStyle::kNone;
  bool dragsAllSubViews = false;  // a drag gives all sub-views the same rotation
  WheelStyle wheelStyle = WheelStyle::kNone;
  CruiseStyle cruiseStyle = CruiseStyle::kNone;
  // Only this many sub-views, counted from the first, can be rotated by a cruise or by the tracking
  // of moving objects.
  int rotatableCount = 0;
  // Only this many sub-views, counted from the first, can be turned by a click on the overview.
  int steerableCount = kMaxSubViews;
  std::vector<SubView> views;
  bool isDrawn = true;  // if false, the sub-views can be moved but aren't drawn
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
constexpr int kLastPageLayout = kTiltedHemisphere;  // pages can only choose layouts up to this one
constexpr int kLastLayoutId = 17;

// Returns the layout with this id, or null if there is none. A window can be switched to an id
// without a layout; it then shows nothing.
const ViewLayout* FindLayout(int id);
