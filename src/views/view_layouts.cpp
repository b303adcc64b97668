#include "views/view_layouts.h"

#include <algorithm>

namespace {

using Vector = Vector3<float>;

constexpr Transform kIdentity;

SubView Single(VertexType type) {
  return {type, {}, kIdentity, kIdentity};
}

SubView Panorama(TwelfthRect rect) {
  return {VERTEX_TYPE_PANORAMA, rect, kIdentity, kIdentity};
}

// Returns a small view into the scene, rotated by the given angles in degrees. With one lens, the
// view rotates around the lens axis; with two lenses, around the vertical axis.
SubView Small(TwelfthRect rect, float turnOneLens, float turnTwoLenses) {
  return {.type = VERTEX_TYPE_HEMISPHERE,
          .rect = rect,
          .oneLens = {.position = {0, 0, 3}, .rotation = {60, 0, turnOneLens}},
          .twoLenses = {.position = {0, 0, 2}, .rotation = {0, turnTwoLenses, 0}},
          .tilted = true};
}

SubView Overview(SubView view) {
  view.overview = true;
  return view;
}

// Returns a view of a solid shape (a cylinder or cone), seen from the side and a little from above.
SubView Solid(VertexType type, Vector rotationTwoLenses) {
  return {type,
          {},
          {.position = {0, 0, -6}, .rotation = {30, 180, 0}},
          {.position = {0, 0, -6}, .rotation = rotationTwoLenses}};
}

const std::vector<ViewLayout>& Layouts() {
  constexpr TwelfthRect kOverview{0, 4, 8, 8};
  constexpr TwelfthRect kStrip{0, 0, 12, 4};
  constexpr float kReduced = 0.85f;

  static const std::vector<ViewLayout> layouts = {
      {.id = kPlainPicture,
       .marked = Marked::kSubView,
       .drag = DragStyle::kPlain,
       .wheel = WheelStyle::kPlain,
       .views = {Single(VERTEX_TYPE_NORMAL)}},
      {.id = kHemisphere,
       .marked = Marked::kWindow,
       .drag = DragStyle::kCeiling,
       .wheel = WheelStyle::kHemisphere,
       .cruise = CruiseStyle::kHemisphere,
       .turning = 1,
       .views = {Single(VERTEX_TYPE_HEMISPHERE)}},
      {.id = kCylinder,
       .marked = Marked::kWindow,
       .drag = DragStyle::kSolid,
       .cruise = CruiseStyle::kSlide,
       .views = {Solid(VERTEX_TYPE_CYLINDER, {-30, 0, 0})}},
      {.id = kExpanded, .marked = Marked::kWindow, .views = {Single(VERTEX_TYPE_EXPAND)}},
      // A panorama that is twice as wide as the window. The upper strip shows its right half, the
      // lower strip its left half.
      {.id = kTwoStrips,
       .marked = Marked::kWindow,
       .drag = DragStyle::kPanorama,
       .cruise = CruiseStyle::kSlide,
       .views = {Panorama({-12, 6, 24, 6}), Panorama({0, 0, 24, 6})}},
      {.id = kFourViews,
       .marked = Marked::kSubView,
       .drag = DragStyle::kSmallView,
       .wheel = WheelStyle::kSmallView,
       .cruise = CruiseStyle::kTurn,
       .turning = 4,
       .views = {Small({0, 0, 6, 6}, 0, 0), Small({6, 0, 6, 6}, -90, -90),
                 Small({0, 6, 6, 6}, -180, -180), Small({6, 6, 6, 6}, -270, -270)}},
      {.id = kTwoViews,
       .marked = Marked::kSubView,
       .drag = DragStyle::kCeiling,
       .together = true,
       .views = {Small({0, 0, 6, 12}, 0, 0), Small({6, 0, 6, 12}, 0, 0)}},
      {.id = kTwoViewsAndStrip,
       .marked = Marked::kSubView,
       .drag = DragStyle::kSmallView,
       .wheel = WheelStyle::kSmallView,
       .cruise = CruiseStyle::kTurn,
       .turning = 2,
       .views = {Small({0, 4, 6, 8}, 0, 0), Small({6, 4, 6, 8}, 90, 180),
                 Overview(Panorama(kStrip))}},
      {.id = kFiveViewsAndOverview,
       .marked = Marked::kSubView,
       .drag = DragStyle::kSmallView,
       .wheel = WheelStyle::kSmallView,
       .cruise = CruiseStyle::kTurn,
       .turning = 5,
       .views = {Small({8, 8, 4, 4}, 60, 60), Small({8, 4, 4, 4}, 120, 120),
                 Small({0, 0, 4, 4}, 180, 180), Small({4, 0, 4, 4}, 240, 240),
                 Small({8, 0, 4, 4}, 300, 300),
                 Overview({VERTEX_TYPE_HEMISPHERE, kOverview, kIdentity, kIdentity})}},
      {.id = kTiltedHemisphere,
       .marked = Marked::kWindow,
       .drag = DragStyle::kTilted,
       .wheel = WheelStyle::kHemisphere,
       .views = {{.type = VERTEX_TYPE_HEMISPHERE,
                  .oneLens = {.scale = {kReduced, kReduced, kReduced}, .rotation = {60, 0, 0}},
                  .twoLenses = {.position = {0, 0, 1.5f}, .rotation = {-90, 0, 0}},
                  .tilted = true}}},
      {.id = kTwoViewsStripAndOverview,
       .marked = Marked::kSubView,
       .drag = DragStyle::kSmallView,
       .wheel = WheelStyle::kSmallView,
       .cruise = CruiseStyle::kTurn,
       .turning = 2,
       .steered = 1,
       .views = {Small({8, 8, 4, 4}, 0, 0), Small({8, 4, 4, 4}, 90, 90), Panorama(kStrip),
                 Overview({VERTEX_TYPE_HEMISPHERE, kOverview, kIdentity, kIdentity})}},
      {.id = kSphere,
       .marked = Marked::kNothing,
       .drag = DragStyle::kFree,
       .wheel = WheelStyle::kSphere,
       .views = {Single(VERTEX_TYPE_SPHERE)}},
      {.id = kPanorama,
       .marked = Marked::kNothing,
       .drag = DragStyle::kPanorama,
       .wheel = WheelStyle::kPanorama,
       .views = {{VERTEX_TYPE_PANORAMA, {}, {.scale = {1, 0.5f, 1}}, {.scale = {1, 0.5f, 1}}}},
       .drawn = false},
      {.id = kCone,
       .marked = Marked::kNothing,
       .drag = DragStyle::kSolid,
       .cruise = CruiseStyle::kSlide,
       .views = {Solid(VERTEX_TYPE_CONE, {30, 180, 0})},
       .drawn = false},
  };
  return layouts;
}

}  // namespace

const ViewLayout* FindLayout(int id) {
  const auto& layouts = Layouts();
  const auto found = std::ranges::find(layouts, id, &ViewLayout::id);
  return found == layouts.end() ? nullptr : &*found;
}
