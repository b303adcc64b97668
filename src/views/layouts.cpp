/*
 * Holds the table of view layouts and looks them up by id. Small helper functions build sub-views
 * with their starting transforms for one and two lenses, and the table combines them. It is built
 * on the first lookup and never changes afterwards, so callers can keep the pointers they get.
 */
#include "views/layouts.h"

#include <algorithm>

namespace {

using Vector = Vector3<float>;

constexpr Transform kIdentity;

// The empty rectangle takes its defaults, 0, 0, 12, 12, so the view fills the window.
SubView Single(VertexType type) {
  return {type, {}, kIdentity, kIdentity};
}

// The rectangle may be larger than the window. With x = -12 and width = 24, the window shows
// columns 12 to 24 of the view, which is its right half.
SubView Panorama(TwelfthRect rect) {
  return {VERTEX_TYPE_PANORAMA, rect, kIdentity, kIdentity};
}

// A small view into the scene. With one lens it is turned about the lens axis, with two about the
// vertical one.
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

// A solid shape seen from the side and from above.
SubView Solid(VertexType type, Vector rotationTwoLenses) {
  // Only the start for two lenses differs between the shapes.
  return {type,
          {},
          {.position = {0, 0, -6}, .rotation = {30, 180, 0}},
          {.position = {0, 0, -6}, .rotation = rotationTwoLenses}};
}

const std::vector<ViewLayout>& Layouts() {
  constexpr TwelfthRect kOverview{0, 4, 8, 8};
  constexpr TwelfthRect kStrip{0, 0, 12, 4};
  constexpr float kReduced = 0.85f;

  // A view's place in its list is its sub-view index, so reordering views changes which transforms
  // and selection belong to them. Rows count from the bottom: kOverview covers the upper left, and
  // the 4 by 4 views fill the right column and the bottom row.
  static const std::vector<ViewLayout> layouts = {
      {kPlainPicture, Marked::kSubView, {Single(VERTEX_TYPE_NORMAL)}},
      {kHemisphere, Marked::kWindow, {Single(VERTEX_TYPE_HEMISPHERE)}},
      {kCylinder, Marked::kWindow, {Solid(VERTEX_TYPE_CYLINDER, {-30, 0, 0})}},
      {kExpanded, Marked::kWindow, {Single(VERTEX_TYPE_EXPAND)}},
      // One panorama twice as wide as the window, cut in halves.
      {kTwoStrips, Marked::kWindow, {Panorama({-12, 6, 24, 6}), Panorama({0, 0, 24, 6})}},
      {kFourViews,
       Marked::kSubView,
       {Small({0, 0, 6, 6}, 0, 0), Small({6, 0, 6, 6}, -90, -90), Small({0, 6, 6, 6}, -180, -180),
        Small({6, 6, 6, 6}, -270, -270)}},
      {kTwoViews, Marked::kSubView, {Small({0, 0, 6, 12}, 0, 0), Small({6, 0, 6, 12}, 0, 0)}},
      {kTwoViewsAndStrip,
       Marked::kSubView,
       {Small({0, 4, 6, 8}, 0, 0), Small({6, 4, 6, 8}, 90, 180), Overview(Panorama(kStrip))}},
      {kFiveViewsAndOverview,
       Marked::kSubView,
       {Small({8, 8, 4, 4}, 60, 60), Small({8, 4, 4, 4}, 120, 120), Small({0, 0, 4, 4}, 180, 180),
        Small({4, 0, 4, 4}, 240, 240), Small({8, 0, 4, 4}, 300, 300),
        Overview({VERTEX_TYPE_HEMISPHERE, kOverview, kIdentity, kIdentity})}},
      {kTiltedHemisphere,
       Marked::kWindow,
       {{.type = VERTEX_TYPE_HEMISPHERE,
         .oneLens = {.scale = {kReduced, kReduced, kReduced}, .rotation = {60, 0, 0}},
         .twoLenses = {.position = {0, 0, 1.5f}, .rotation = {-90, 0, 0}},
         .tilted = true}}},
      {kTwoViewsStripAndOverview,
       Marked::kSubView,
       {Small({8, 8, 4, 4}, 0, 0), Small({8, 4, 4, 4}, 90, 90), Panorama(kStrip),
        Overview({VERTEX_TYPE_HEMISPHERE, kOverview, kIdentity, kIdentity})}},
      {kSphere, Marked::kNothing, {Single(VERTEX_TYPE_SPHERE)}},
      {kPanorama,
       Marked::kNothing,
       {{VERTEX_TYPE_PANORAMA, {}, {.scale = {1, 0.5f, 1}}, {.scale = {1, 0.5f, 1}}}},
       false},
      {kCone, Marked::kNothing, {Solid(VERTEX_TYPE_CONE, {30, 180, 0})}, false},
  };
  return layouts;
}

}  // namespace

const ViewLayout* FindLayout(int id) {
  const auto& layouts = Layouts();
  // Ids aren't positions in the table: element 11 is kSphere, whose id is 14. Ids such as 11 or 13
  // match nothing and give null.
  const auto found = std::ranges::find(layouts, id, &ViewLayout::id);
  return found == layouts.end() ? nullptr : &*found;
}
