// The layouts in which a window can show a camera's picture. Each layout consists of one or more
// sub-views, which all show the same picture.
#pragma once

#include <vector>

#include "render/parametric_surface.h"
#include "render/projections/projection.h"

// The position and size of a sub-view. The units are a twelfth of the window's width and a twelfth
// of its height, and the position is measured from the window's lower left corner. Parts of a
// sub-view that lie outside the window aren't visible.
struct TwelfthRect {
  int x = 0;
  int y = 0;
  int width = 12;
  int height = 12;
};

struct SubView {
  VertexType type;
  TwelfthRect rect;
  // The sub-view's initial position, scale and rotation, for cameras with one lens and for cameras
  // with two lenses.
  Transform oneLensTransform;
  Transform twoLensTransform;
  // If true, the sub-view's initial tilt is calculated from the window's view angle, and replaces
  // oneLensTransform.rotation.x. Cameras with two lenses aren't affected.
  bool isTilted = false;
  // True for an overview: it marks the area that the selected sub-view shows, and a click on it
  // rotates the selected sub-view toward the clicked point.
  bool isOverview = false;
};

constexpr int kMaxSubViews = 6;

// Where the border that marks a selected window is drawn.
enum class SelectionMark { kNone, kAroundWindow, kAroundSubView };

// How a view moves while the user drags it with the mouse. Each layout has a drag style, but
// Gestures uses a different one in some cases, for example if the camera is mounted on a wall.
enum class DragStyle {
  kNone,
  kPlain,           // shifts the picture up, down and sideways, without rotating it
  kFree,            // rotates the view in any direction
  kWall,            // rotates the view up, down and sideways, within limits
  kCeiling,         // tilts the view within limits, and spins it around the lens axis
  kTilted,          // like kCeiling, but tilts without limits
  kSmallView,       // like kCeiling, but keeps moving with the drag's average speed afterwards
  kCylinderOrCone,  // spins a cylinder or cone; dragging up makes it flat, down makes it round
  kPanorama,        // moves the panorama sideways
};

// What happens when the user zooms in with the mouse wheel. Zooming out does the reverse.
enum class WheelStyle {
  kNone,
  kPlain,  // enlarges the picture
  // Moves the eye toward the hemisphere's centre. Once it is there, narrows the field of view.
  kHemisphere,
  kSmallView,  // enlarges the sub-view under the pointer
  kPanorama,   // enlarges the panorama, up to twice its initial size
  // Moves the eye toward the picture, but not closer than at the beginning. After that, narrows the
  // field of view.
  kSphere,
};

// How a cruise moves the views of a layout. A cruise is an automatic movement that continues until
// it is stopped.
enum class CruiseStyle {
  kNone,
  kHemisphere,  // rotates the view or swings it from side to side; see StartViewCruise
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
  // A cruise rotates the first "rotatableCount" elements of "views". Only these sub-views can
  // follow moving objects.
  int rotatableCount = 0;
  // A click on the overview rotates the selected sub-view, but only if it is one of the first
  // "steerableCount" elements of "views".
  int steerableCount = kMaxSubViews;
  std::vector<SubView> views;
  bool isDrawn = true;  // if false, the sub-views can be moved, but they are invisible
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
constexpr int kLastPageLayout = kTiltedHemisphere;  // the last layout that a web page can choose
constexpr int kLastLayoutId = 17;

// Returns the layout with this id, or null if no layout has this id. A window that is switched to
// an id without a layout shows nothing.
const ViewLayout* FindLayout(int id);
