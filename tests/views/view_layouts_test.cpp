// Tests the initial direction of the small views in each layout.
#include "views/view_layouts.h"

#include <gtest/gtest.h>

#include <vector>

TEST(ViewLayoutsTest, SmallViewsStartInTheRightDirections) {
  const struct {
    int layout;
    std::vector<float> oneLens, twoLenses;  // rotation of each view at the start, in degrees
  } kLayouts[] = {
      {kFourViews, {0, -90, -180, -270}, {0, -90, -180, -270}},
      {kTwoViews, {0, 0}, {0, 0}},
      {kTwoViewsAndStrip, {0, 90}, {0, 180}},
      {kFiveViewsAndOverview, {60, 120, 180, 240, 300}, {60, 120, 180, 240, 300}},
      {kTwoViewsStripAndOverview, {0, 90}, {0, 90}},
  };
  for (const auto& [layout, oneLens, twoLenses] : kLayouts) {
    for (size_t i = 0; i < oneLens.size(); ++i) {
      const SubView& view = FindLayout(layout)->views[i];
      EXPECT_EQ(view.oneLensTransform.rotation, (Vector3<float>{60, 0, oneLens[i]}))
          << layout << ", " << i;
      EXPECT_EQ(view.twoLensTransform.rotation, (Vector3<float>{0, twoLenses[i], 0}))
          << layout << ", " << i;
    }
  }
}
