/*
 * Describes the layouts as a constant table: which sub-views each one has, where they lie in the
 * window, how they are first placed and rotated, and how they react to the mouse and to cruises.
 * Small helper functions build the sub-views, and the first lookup fills the table with them.
 * FindLayout returns pointers into this table, which isn't changed afterwards, so callers can keep
 * them while the program runs.
 */
#include "views/view_layouts.h"

#include <algorithm>

namespace {

using Vector = Vector3<float>;

// Keeps Transform's own default values. A transform in the table that leaves out a member, such as
// the scale, gets the same default for it.
constexpr Transform kIdentity;

// The empty rect takes TwelfthRect's defaults, 0, 0, 12 and 12, so the view fills the window.
SubView SingleView(VertexType type) {
  return {type, {}, kIdentity, kIdentity};
}

SubView PanoramaView(TwelfthRect rect) {
  return {VERTEX_TYPE_PANORAMA, rect, kIdentity, kIdentity};
}

// Returns a sub-view that shows a small part of the scene. For cameras with one lens, the sub-view
// is initially rotated by oneLensPan around the lens axis. For cameras with two lenses, it is
// rotated by twoLensPan around the vertical axis. Both angles are in degrees.
SubView SmallView(TwelfthRect rect, float oneLensPan, float twoLensPan) {
  // With one lens, the tilt of 60 degrees is replaced because isTilted is set; the two-lens
  // rotation is used as written. For example, SmallView({6, 0, 6, 6}, -90, -90) fills the lower
  // right quarter of the window and starts at -90 degrees, around z with one lens and around y
  // with two.
  return {.type = VERTEX_TYPE_HEMISPHERE,
          .rect = rect,
          .oneLensTransform = {.position = {0, 0, 3}, .rotation = {60, 0, oneLensPan}},
          .twoLensTransform = {.position = {0, 0, 2}, .rotation = {0, twoLensPan, 0}},
          .isTilted = true};
}

SubView AsOverview(SubView view) {
  view.isOverview = true;
  return view;
}

// Returns a view that shows the picture on a cylinder or cone, seen from the side and tilted by 30
// degrees.
SubView CylinderOrConeView(VertexType type, Vector rotationTwoLenses) {
  // The one-lens rotation is the same for both shapes. With two lenses, the cylinder passes {-30,
  // 0, 0}, while the cone passes {30, 180, 0}, the same as with one lens.
  return {type,
          {},
          {.position = {0, 0, -6}, .rotation = {30, 180, 0}},
          {.position = {0, 0, -6}, .rotation = rotationTwoLenses}};
}

const std::vector<ViewLayout>& Layouts() {
  // RotationTowardHemispherePoint relies on this position. In a window of 900 x 600 pixels, the
  // overview covers the upper left 600 x 400 pixels, so its centre is at (300, 200), a third of
  // the width and of the height. If this changes, steering.cpp must change too.
  constexpr TwelfthRect kOverview{0, 4, 8, 8};
  // RotationTowardPanoramaPoint expects the strip in the lower third, which is y = 400 to 600 in a
  // window that is 600 pixels high.
  constexpr TwelfthRect kStrip{0, 0, 12, 4};
  constexpr float kReducedScale = 0.85f;

  // The order within "views" matters, because rotatableCount and steerableCount count from the
  // front: the small views must come before strips and overviews. In kTwoViewsStripAndOverview, a
  // cruise rotates views 0 and 1, but a click on the overview can rotate only view 0.
  // Initialization of a local static is thread-safe, so several windows may do the first lookup at
  // the same time.
  static const std::vector<ViewLayout> layouts = {
      {.id = kPlainPicture,
       .selectionMark = SelectionMark::kAroundSubView,
       .dragStyle = DragStyle::kPlain,
       .wheelStyle = WheelStyle::kPlain,
       .views = {SingleView(VERTEX_TYPE_NORMAL)}},
      {.id = kHemisphere,
       .selectionMark = SelectionMark::kAroundWindow,
       .dragStyle = DragStyle::kCeiling,
       .wheelStyle = WheelStyle::kHemisphere,
       .cruiseStyle = CruiseStyle::kHemisphere,
       .rotatableCount = 1,
       .views = {SingleView(VERTEX_TYPE_HEMISPHERE)}},
      {.id = kCylinder,
       .selectionMark = SelectionMark::kAroundWindow,
       .dragStyle = DragStyle::kCylinderOrCone,
       .cruiseStyle = CruiseStyle::kSlide,
       .views = {CylinderOrConeView(VERTEX_TYPE_CYLINDER, {-30, 0, 0})}},
      {.id = kExpanded,
       .selectionMark = SelectionMark::kAroundWindow,
       .views = {SingleView(VERTEX_TYPE_EXPAND)}},
      // A panorama that is twice as wide as the window. The upper strip shows its right half, the
      // lower strip its left half.
      {.id = kTwoStrips,
       .selectionMark = SelectionMark::kAroundWindow,
       .dragStyle = DragStyle::kPanorama,
       .cruiseStyle = CruiseStyle::kSlide,
       .views = {PanoramaView({-12, 6, 24, 6}), PanoramaView({0, 0, 24, 6})}},
      {.id = kFourViews,
       .selectionMark = SelectionMark::kAroundSubView,
       .dragStyle = DragStyle::kSmallView,
       .wheelStyle = WheelStyle::kSmallView,
       .cruiseStyle = CruiseStyle::kTurn,
       .rotatableCount = 4,
       .views = {SmallView({0, 0, 6, 6}, 0, 0), SmallView({6, 0, 6, 6}, -90, -90),
                 SmallView({0, 6, 6, 6}, -180, -180), SmallView({6, 6, 6, 6}, -270, -270)}},
      {.id = kTwoViews,
       .selectionMark = SelectionMark::kAroundSubView,
       .dragStyle = DragStyle::kCeiling,
       .dragsAllSubViews = true,
       .views = {SmallView({0, 0, 6, 12}, 0, 0), SmallView({6, 0, 6, 12}, 0, 0)}},
      {.id = kTwoViewsAndStrip,
       .selectionMark = SelectionMark::kAroundSubView,
       .dragStyle = DragStyle::kSmallView,
       .wheelStyle = WheelStyle::kSmallView,
       .cruiseStyle = CruiseStyle::kTurn,
       .rotatableCount = 2,
       .views = {SmallView({0, 4, 6, 8}, 0, 0), SmallView({6, 4, 6, 8}, 90, 180),
                 AsOverview(PanoramaView(kStrip))}},
      {.id = kFiveViewsAndOverview,
       .selectionMark = SelectionMark::kAroundSubView,
       .dragStyle = DragStyle::kSmallView,
       .wheelStyle = WheelStyle::kSmallView,
       .cruiseStyle = CruiseStyle::kTurn,
       .rotatableCount = 5,
       .views = {SmallView({8, 8, 4, 4}, 60, 60), SmallView({8, 4, 4, 4}, 120, 120),
                 SmallView({0, 0, 4, 4}, 180, 180), SmallView({4, 0, 4, 4}, 240, 240),
                 SmallView({8, 0, 4, 4}, 300, 300),
                 AsOverview({VERTEX_TYPE_HEMISPHERE, kOverview, kIdentity, kIdentity})}},
      {.id = kTiltedHemisphere,
       .selectionMark = SelectionMark::kAroundWindow,
       .dragStyle = DragStyle::kTilted,
       .wheelStyle = WheelStyle::kHemisphere,
       .views = {{.type = VERTEX_TYPE_HEMISPHERE,
                  .oneLensTransform = {.scale = {kReducedScale, kReducedScale, kReducedScale},
                                       .rotation = {60, 0, 0}},
                  .twoLensTransform = {.position = {0, 0, 1.5f}, .rotation = {-90, 0, 0}},
                  .isTilted = true}}},
      {.id = kTwoViewsStripAndOverview,
       .selectionMark = SelectionMark::kAroundSubView,
       .dragStyle = DragStyle::kSmallView,
       .wheelStyle = WheelStyle::kSmallView,
       .cruiseStyle = CruiseStyle::kTurn,
       .rotatableCount = 2,
       .steerableCount = 1,
       .views = {SmallView({8, 8, 4, 4}, 0, 0), SmallView({8, 4, 4, 4}, 90, 90),
                 PanoramaView(kStrip),
                 AsOverview({VERTEX_TYPE_HEMISPHERE, kOverview, kIdentity, kIdentity})}},
      {.id = kSphere,
       .selectionMark = SelectionMark::kNone,
       .dragStyle = DragStyle::kFree,
       .wheelStyle = WheelStyle::kSphere,
       .views = {SingleView(VERTEX_TYPE_SPHERE)}},
      {.id = kPanorama,
       .selectionMark = SelectionMark::kNone,
       .dragStyle = DragStyle::kPanorama,
       .wheelStyle = WheelStyle::kPanorama,
       .views = {{VERTEX_TYPE_PANORAMA, {}, {.scale = {1, 0.5f, 1}}, {.scale = {1, 0.5f, 1}}}},
       .isDrawn = false},
      {.id = kCone,
       .selectionMark = SelectionMark::kNone,
       .dragStyle = DragStyle::kCylinderOrCone,
       .cruiseStyle = CruiseStyle::kSlide,
       .views = {CylinderOrConeView(VERTEX_TYPE_CONE, {30, 180, 0})},
       .isDrawn = false},
  };
  return layouts;
}

}  // namespace

const ViewLayout* FindLayout(int id) {
  const auto& layouts = Layouts();
  // Searches by id because the index in the table isn't the id: some ids, such as 11 and 13, have
  // no entry, and kSphere (14) comes before kPanorama (12).
  const auto found = std::ranges::find(layouts, id, &ViewLayout::id);
  return found == layouts.end() ? nullptr : &*found;
}
