// Where the small views of a window look at first.
#include "views/view_layouts.h"

#include <gtest/gtest.h>

#include <vector>

TEST(ViewLayoutsTest, SmallViewsLookToEverySide) {
  const struct {
    int layout;
    std::vector<float> oneLens, twoLenses;  // turned so far, in degrees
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
      EXPECT_EQ(view.oneLens.rotation, (Vector3<float>{60, 0, oneLens[i]})) << layout << ", " << i;
      EXPECT_EQ(view.twoLenses.rotation, (Vector3<float>{0, twoLenses[i], 0}))
          << layout << ", " << i;
    }
  }
}
