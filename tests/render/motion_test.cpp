#include "render/motion/tracker.h"
#include "surface_test.h"

namespace {

struct Report {
  int slot, window;
  bool lost;
  std::vector<float> box;

  friend bool operator==(const Report&, const Report&) = default;
  friend void PrintTo(const Report& report, std::ostream* out) {
    *out << "window " << report.window << ", slot " << report.slot << (report.lost ? ", lost" : "")
         << ": " << testing::PrintToString(report.box);
  }
};

class MotionTest : public SurfaceTest {
 protected:
  MotionTest() {
    tracker_.user = this;
    tracker_.callback = [](int slot, int window, void* user, bool lost, float left, float top,
                           float right, float bottom, float, float) {
      auto& test = *static_cast<MotionTest*>(user);
      test.reports_.push_back({slot, window, lost, {left, top, right, bottom}});
      return test.answer_;
    };
    EXPECT_TRUE(tracker_.InitFBO());
  }

  // What the tracker reports of a black picture with a white block.
  std::vector<Report> Show(int window, int left = 0, int top = 0, int size = 0) {
    Picture picture(500, 500);
    picture.Fill(left, top, size, size, {255, 255, 255});
    reports_.clear();
    tracker_.LoadTexture(500, 500, GL_RGBA, picture.rgba.data(), window);
    tracker_.RenderFBO(window);
    return reports_;
  }

  GPUMotionTracking tracker_;
  std::vector<Report> reports_;
  int answer_ = 3;
};

}  // namespace

TEST_F(MotionTest, AMovingBlockIsReportedUntilItIsLost) {
  EXPECT_EQ(Show(0), std::vector<Report>{});
  EXPECT_EQ(Show(0, 105, 55, 40), (std::vector<Report>{{-1, 0, false, {7, 36, 17, 46}}}));
  // Both its old and its new place have changed; they lie in one box.
  EXPECT_EQ(Show(0, 125, 55, 40), (std::vector<Report>{{3, 0, false, {8, 36, 18, 46}}}));
  for (int i = 0; i < 85; i++) ASSERT_EQ(Show(0, 125, 55, 40), std::vector<Report>{});
  EXPECT_EQ(Show(0, 125, 55, 40), (std::vector<Report>{{3, 0, true, {8, 36, 18, 46}}}));
  EXPECT_EQ(Show(0, 125, 55, 40), std::vector<Report>{});
}

TEST_F(MotionTest, EachWindowHearsOfItsOwnBoxes) {
  Show(0);
  Show(15);
  EXPECT_EQ(Show(0, 105, 55, 40), (std::vector<Report>{{-1, 0, false, {7, 36, 17, 46}}}));
  EXPECT_EQ(Show(15, 105, 55, 40), (std::vector<Report>{{-1, 15, false, {7, 36, 17, 46}}}));
  EXPECT_EQ(Show(16, 105, 55, 40), std::vector<Report>{});
  EXPECT_EQ(Show(-1, 105, 55, 40), std::vector<Report>{});
}

TEST_F(MotionTest, SmallChangesAndRefusedBoxesAreForgotten) {
  Show(0);
  EXPECT_EQ(Show(0, 105, 55, 30), std::vector<Report>{});  // 9 blocks
  Show(0);
  answer_ = -1;
  EXPECT_EQ(Show(0, 105, 55, 40).size(), 1u);
  EXPECT_EQ(Show(0, 0, 0, 0), (std::vector<Report>{{-1, 0, false, {7, 36, 17, 46}}}));
}
