/*
 * Feeds made-up pictures to a motion tracker and checks the boxes it reports. LoadTexture hands
 * over a window's picture, RenderFBO evaluates it, and the callback appends the findings to
 * reports_. Show does this in that order and returns the list at once, so it relies on the
 * callback having finished when RenderFBO returns, even on the tracker's own thread. A window's
 * first picture serves only as the reference for the next.
 */
#include "render/motion/tracker.h"

#include <thread>

#include "render/gl/planar_texture.h"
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

// The test parameter says whether the tracker works on its own thread or on the test's thread.
class MotionTest : public SurfaceTest, public testing::WithParamInterface<bool> {
 protected:
  MotionTest() {
    tracker_->user = this;
    // The lambda captures nothing and reaches the fixture through the user pointer. Its return
    // value becomes the object's slot, which later reports about the same object carry.
    tracker_->callback = [](int slot, int window, void* user, bool lost, float left, float top,
                            float right, float bottom, float, float) {
      auto& test = *static_cast<MotionTest*>(user);
      test.reports_.push_back({slot, window, lost, {left, top, right, bottom}});
      test.callbackThread_ = std::this_thread::get_id();
      return test.callbackResult_;
    };
    // InitFBO is called only if the tracker works on this thread and uses the fixture's GL
    // context. With its own thread, it gets a context from the function passed in MakeTracker.
    EXPECT_TRUE(GetParam() || tracker_->InitFBO());
  }

  static std::unique_ptr<GPUMotionTracking> MakeTracker() {
    if (!GetParam()) return std::make_unique<GPUMotionTracking>();
    return std::make_unique<GPUMotionTracking>(
        [] { return std::make_shared<test_support::GlContext>(1, 1); });
  }

  // Passes a picture to the tracker and returns what the tracker reports.
  std::vector<Report> Show(int window, const Picture& picture) {
    reports_.clear();
    tracker_->LoadTexture(picture.width, picture.height, picture.rgba.data(), window);
    tracker_->RenderFBO(window);
    return reports_;
  }
  // Passes a black picture with one bright square to the tracker and returns its reports.
  std::vector<Report> Show(int window, int left = 0, int top = 0, int size = 0,
                           uint8_t level = 255) {
    Picture picture(500, 500);
    picture.Fill(left, top, size, size, {level, level, level});
    return Show(window, picture);
  }

  std::unique_ptr<GPUMotionTracking> tracker_ = MakeTracker();
  std::vector<Report> reports_;
  std::thread::id callbackThread_;
  // The slot that the callback assigns to a new object. With -1, it refuses the object.
  int callbackResult_ = 3;
};

}  // namespace

TEST_P(MotionTest, MovingObjectIsReportedUntilItIsLost) {
  EXPECT_EQ(Show(0), std::vector<Report>{});
  // Slot -1 marks a new object. The box counts blocks of 10 pixels, vertically from the bottom:
  // columns 105 to 144 are blocks 10 to 14, within 7 to 17, and rows 55 to 94 are blocks 40 to 44
  // of 50, within 36 to 46.
  EXPECT_EQ(Show(0, 105, 55, 40), (std::vector<Report>{{-1, 0, false, {7, 36, 17, 46}}}));
  EXPECT_EQ(callbackThread_ == std::this_thread::get_id(), !GetParam());
  // The picture has changed both at the block's old and at its new position. One box contains both.
  EXPECT_EQ(Show(0, 125, 55, 40), (std::vector<Report>{{3, 0, false, {8, 36, 18, 46}}}));
  for (int i = 0; i < 85; i++) ASSERT_EQ(Show(0, 125, 55, 40), std::vector<Report>{});
  // After 85 pictures without movement, the next one reports the loss, once, with the object's
  // slot and last box.
  EXPECT_EQ(Show(0, 125, 55, 40), (std::vector<Report>{{3, 0, true, {8, 36, 18, 46}}}));
  EXPECT_EQ(Show(0, 125, 55, 40), std::vector<Report>{});
}

TEST_P(MotionTest, BoxesAreReportedForTheRightWindow) {
  Show(0);
  Show(15);
  EXPECT_EQ(Show(0, 105, 55, 40), (std::vector<Report>{{-1, 0, false, {7, 36, 17, 46}}}));
  EXPECT_EQ(Show(15, 105, 55, 40), (std::vector<Report>{{-1, 15, false, {7, 36, 17, 46}}}));
  EXPECT_EQ(Show(16, 105, 55, 40), std::vector<Report>{});
  EXPECT_EQ(Show(-1, 105, 55, 40), std::vector<Report>{});
}

TEST_P(MotionTest, ChangesInEachWindowAreKeptUntilRenderFBO) {
  // The first round loads the black reference pictures and the second the square. Both windows are
  // loaded before either is evaluated, so neither may overwrite the other's picture. The second
  // call for window 1 finds nothing new and must not report again.
  for (const int size : {0, 40}) {
    Picture picture(500, 500);
    picture.Fill(105, 55, size, size, {255, 255, 255});
    for (const int window : {0, 1}) tracker_->LoadTexture(500, 500, picture.rgba.data(), window);
    for (const int window : {0, 1, 1}) tracker_->RenderFBO(window);
  }
  EXPECT_EQ(reports_, (std::vector<Report>{{-1, 0, false, {7, 36, 17, 46}},
                                           {-1, 1, false, {7, 36, 17, 46}}}));
}

TEST_P(MotionTest, SmallChangesAndRefusedBoxesAreNotTracked) {
  Show(0);
  // The tracker divides this picture into blocks of 10 x 10 pixels, and ignores an object if fewer
  // than 10 blocks have changed. This square changes only 9 blocks.
  EXPECT_EQ(Show(0, 105, 55, 30), std::vector<Report>{});
  Show(0);
  callbackResult_ = -1;
  EXPECT_EQ(Show(0, 105, 55, 40).size(), 1u);
  // Removing the square changes the same blocks again. The slot is still -1 because the refused
  // object wasn't kept; an accepted one would have come back with its slot.
  EXPECT_EQ(Show(0, 0, 0, 0), (std::vector<Report>{{-1, 0, false, {7, 36, 17, 46}}}));
}

TEST_P(MotionTest, BrightnessChangesAboveSevenPercentCountAsMovement) {
  Show(0);
  EXPECT_EQ(Show(0, 105, 55, 40, 15).size(), 0u);  // 6 % brighter than before: ignored
  // The comparison is with the picture just before, although that change was ignored: (35 - 15) /
  // 255 is 7.8 %. Compared with black, it would be 13.7 %.
  EXPECT_EQ(Show(0, 105, 55, 40, 35).size(), 1u);  // 8 % brighter than before: reported
}

// A box follows an object that moves diagonally, in each of the four directions.
TEST_P(MotionTest, BoxFollowsMovementInEachDiagonalDirection) {
  // Each direction gets a window of its own, so no object from the previous direction is still
  // being tracked.
  int window = 0;
  for (const auto& [x, y] : {std::pair{-80, -80}, {80, -80}, {-80, 80}, {80, 80}}) {
    Picture picture(500, 500);
    Show(window, picture);
    picture.Fill(225, 225, 40, 40, {255, 255, 255});
    ASSERT_EQ(Show(window, picture).size(), 1u);
    // The first square stays in the picture, so only the blocks at the new position change. Slot 3
    // shows that the tracker takes this for the same object.
    picture.Fill(225 + x, 225 + y, 40, 40, {255, 255, 255});
    const auto reports = Show(window, picture);
    ASSERT_EQ(reports.size(), 1u) << x << ", " << y;
    EXPECT_EQ(reports[0].slot, 3) << x << ", " << y;
    window++;
  }
}
INSTANTIATE_TEST_SUITE_P(Threads, MotionTest, testing::Bool());

TEST(MotionPictureTest, PicturesInTexturesAreTracked) {
  const test_support::GlContext context(8, 8);
  GPUMotionTracking tracker;
  int reports = 0;
  tracker.user = &reports;
  tracker.callback = [](int, int, void* user, bool, float, float, float, float, float, float) {
    return ++*static_cast<int*>(user);
  };
  ASSERT_TRUE(tracker.InitFBO());
  const std::vector<uint8_t> chroma(50 * 50, 128);
  std::vector<uint8_t> luma(100 * 100, 16);
  gl::PlanarTexture planes;
  for (const int expectedReports : {0, 1}) {
    planes.Load({100, 100, {luma.data(), chroma.data(), chroma.data()}});
    tracker.LoadTexture(planes.picture(), 0);
    tracker.RenderFBO(0);
    EXPECT_EQ(reports, expectedReports);
    // Brightens 800 values from index 2000, which are the full rows 20 to 27, for the second
    // round. The chroma planes stay constant, so brightness alone has to trigger the report.
    std::fill_n(luma.begin() + 2000, 800, uint8_t{235});
  }
}

TEST(MotionThreadTest, TrackerWithoutAContextDoesNothing) {
  GPUMotionTracking tracker([] { return nullptr; });
  const Picture picture(50, 50);
  // There is nothing to compare: the test passes if this call and the tracker's destructor return
  // normally.
  tracker.LoadTexture(50, 50, picture.rgba.data(), 0);
}
