// Tests the windows of one embed through the exported functions. Everything is drawn off-screen.
#include <GLES2/gl2.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <cstddef>
#include <filesystem>
#include <fstream>
#include <future>
#include <latch>
#include <map>
#include <thread>

#include "display/connector_manager.h"
#include "test_gl/gl_context.h"
#include "test_support/device_recording.h"

namespace {

using test_support::Colour;
using test_support::Picture;
using namespace std::chrono_literals;

// Some split layouts can't divide these sizes evenly.
constexpr int kWidth = 800;
constexpr int kHeight = 600;

// Gives each test an OpenGL context, a connector manager and a render state that belongs to this
// manager. Tests act through the exported functions or deliver pictures as a connection would,
// then paint and look at the pixels.
class Windows : public testing::Test {
 protected:
  ~Windows() override {
    // Runs after each test, while the context still exists, and so finds OpenGL errors that the
    // test itself didn't look for.
    EXPECT_EQ(glGetError(), unsigned{GL_NO_ERROR});
    GLES_V2_DestroyConnectorManager(manager_);
    GLES_V2_Destroy(state_);
  }

  // Runs the tasks that other threads have queued and then draws. In this order, a picture that
  // was delivered before the call is already visible in this draw.
  void Paint() {
    GLES_V2_MessageHandle(state_);
    GLES_V2_InternalDraw(state_, 0);
  }

  // Runs the function on another thread, and paints until the function has returned.
  void PaintWhile(std::function<void()> work) {
    // The work needs a thread of its own because it waits for tasks that only a paint on this
    // thread carries out. Calling it directly would block until its time limit.
    auto done = std::async(std::launch::async, std::move(work));
    while (done.wait_for(0ms) != std::future_status::ready) Paint();
  }

  // Members are created in this order and destroyed in the reverse one, so the context exists
  // before the render state and outlives it.
  const test_support::GlContext context_{kWidth, kHeight};
  std::vector<int> reportedInstallModes_;  // the install modes that cameras have reported
  // The manager is given the address of this structure, which in turn points to the vector. Both
  // are therefore declared before the manager.
  GLES_Callback callbacks_{.user = &reportedInstallModes_,
                           .onFisheyeNotify = [](long, int mount, void* user) {
                             static_cast<std::vector<int>*>(user)->push_back(mount);
                           }};
  GLES_ConnectorManager* const manager_ = GLES_V2_CreateConnectorManager(nullptr, &callbacks_);
  GLES_STRUCT* const state_ = GLES_V2_Init(kWidth, kHeight, 0, 0, manager_, nullptr);
};

Picture SolidPicture(Colour colour) {
  Picture picture(4, 4);
  picture.Fill(0, 0, 4, 4, colour);
  return picture;
}

// --- Layouts

constexpr uint8_t kRedOfWindow0 = 60;

// Encodes the window's number in the red value. The highest window, 63, gets 60 + 189 = 249, which
// still fits into a byte.
Colour WindowColour(int window) {
  return {static_cast<uint8_t>(kRedOfWindow0 + 3 * window), 200, 50};
}

struct Point {
  int x;
  int y;
};

// Finds the visible windows by their colours and returns the middle of each of them.
std::map<int, Point> FindWindowCentres(const Picture& view) {
  // Starts inside out, with the left edge at the far right, so that the first pixel found sets all
  // four edges.
  struct Extent {
    int left = kWidth, top = kHeight, right = 0, bottom = 0;
  };
  std::map<int, Extent> extents;
  for (int y = 0; y < view.height; ++y) {
    for (int x = 0; x < view.width; ++x) {
      const Colour colour = view.At(x, y);
      // Green and blue are the same for all windows. Pixels with other values, such as the
      // background, belong to no window.
      if (colour.green != 200 || colour.blue != 50) continue;
      // The division accepts red values that are up to two too high: 63, 64 and 65 all give window
      // 1.
      Extent& extent = extents[(colour.red - kRedOfWindow0) / 3];
      extent = {std::min(extent.left, x), std::min(extent.top, y), std::max(extent.right, x),
                std::max(extent.bottom, y)};
    }
  }
  std::map<int, Point> middles;
  for (const auto& [window, extent] : extents) {
    middles[window] = {(extent.left + extent.right) / 2, (extent.top + extent.bottom) / 2};
  }
  return middles;
}

// For each layout, finds out from the pixels where the windows are and clicks on the middle of
// each. This compares the drawing with the calculation that finds the window under the mouse.
TEST_F(Windows, AClickSelectsTheWindowThatIsShownThere) {
  for (int window = 0; window < kWindowCount; ++window) {
    GLES_V2_SetTexture(state_, CreateTexture(SolidPicture(WindowColour(window))), 4, 4, window);
  }
  // The first window is the page multiplied by the windows per page. Page 3 of the layout with 13
  // windows starts at 39, and page 31 of the layout with two starts at 62.
  const struct {
    int layout;
    int page;
    int firstWindow;
    int windows;
  } cases[] = {{0, 0, 0, 1},   {1, 0, 0, 4},  {2, 0, 0, 6},   {3, 0, 0, 8},
               {4, 0, 0, 9},   {5, 0, 0, 13}, {6, 0, 0, 16},  {7, 0, 0, 4},
               {8, 0, 0, 2},   {9, 0, 0, 25}, {10, 0, 0, 36}, {11, 0, 0, 49},
               {12, 0, 0, 64}, {1, 1, 4, 4},  {5, 3, 39, 13}, {8, 31, 62, 2}};
  for (const auto& [layout, page, firstWindow, windows] : cases) {
    GLES_V2_SetSplitMode(state_, layout, 0);
    // A new layout takes effect only with a draw. Without it, the page below would be set while
    // the old layout still applies.
    Paint();
    GLES_V2_SetPage(state_, page, false);
    GLES_V2_SetSelected(state_, firstWindow);
    Paint();
    const std::map<int, Point> found = FindWindowCentres(context_.ReadPixels());
    EXPECT_EQ(std::ssize(found), windows) << "layout " << layout;
    for (const auto& [window, middle] : found) {
      EXPECT_TRUE(window >= firstWindow && window < firstWindow + windows) << window;
      // No window has the number -1, so a click that reports nothing fails the test.
      int pressed = -1;
      GLES_V2_MouseDown(state_, middle.x, middle.y, &pressed);
      EXPECT_EQ(pressed, window) << "layout " << layout;
      EXPECT_EQ(GLES_V2_GetSelected(state_), window);
    }
  }

  // With nine windows on each page, the last page has only window 63.
  GLES_V2_SetSplitMode(state_, 4, 0);
  Paint();
  // Selecting the window also turns to its page. 63 / 9 is 7 without a remainder, so the window is
  // the first on that page.
  GLES_V2_SetSelected(state_, 63);
  Paint();
  EXPECT_EQ(FindWindowCentres(context_.ReadPixels()).size(), 1u);
  int pressed = 0;
  // The middle of the view belongs to a cell without a window. The click must overwrite the 0 with
  // -1.
  GLES_V2_MouseDown(state_, kWidth / 2, kHeight / 2, &pressed);
  EXPECT_EQ(pressed, -1);

  // A drag must not crash when the window in which it began is no longer visible.
  GLES_V2_MouseDown(state_, 5, 5, &pressed);
  EXPECT_EQ(pressed, 63);
  // Page 0 of this layout shows windows 0 to 3, so window 63, in which the button was pressed, is
  // gone when the mouse moves.
  GLES_V2_SetSplitMode(state_, 1, 0);
  GLES_V2_SetPage(state_, 0, false);
  Paint();
  GLES_V2_MouseMove(state_, 50, 50, 0);
  GLES_V2_MouseUp(state_, 50, 50, 0);
}

TEST_F(Windows, TheSelectedWindowStaysVisibleWhenANewLayoutHasFewerPages) {
  constexpr int kLastWindow = 63, kSixteenWindowLayout = 6, kFourWindowLayout = 1;
  GLES_V2_SetTexture(state_, CreateTexture(SolidPicture(WindowColour(kLastWindow))), 4, 4,
                     kLastWindow);
  // With four windows per page, window 63 is on page 15, which doesn't exist in the next layout.
  GLES_V2_SetSelected(state_, kLastWindow);
  GLES_V2_SetSplitMode(state_, kSixteenWindowLayout, 0);
  // The first draw still uses the old layout and the second uses the new one. Window 63 is then on
  // page 63 / 16 = 3, the last of four.
  Paint();
  Paint();
  EXPECT_EQ(GLES_V2_GetPage(state_), 3);
  EXPECT_TRUE(FindWindowCentres(context_.ReadPixels()).contains(kLastWindow));

  // An animation that turns the page must not end at a page that the new layout doesn't have.
  GLES_V2_SetSplitMode(state_, kFourWindowLayout, 0);
  Paint();
  GLES_V2_SetPage(state_, 15, true);
  // Changes the layout before the page turn has been drawn even once, while its target is still
  // page 15.
  GLES_V2_SetSplitMode(state_, kSixteenWindowLayout, 0);
  // A page turn takes 36 draws, so it is over after 40.
  for (int i = 0; i < 40; ++i) Paint();
  EXPECT_EQ(GLES_V2_GetPage(state_), 3);
}

// While a window changes its mode, an application can move the view out of sight.
TEST_F(Windows, AViewCanBeInvisibleDuringAModeChange) {
  constexpr int kFourViews = 5, kTwoViewsStripAndOverview = 10, kPosition = 0;
  GLES_V2_SetSplitMode(state_, 0, 0);
  Paint();
  GLES_V2_SetTexture(state_, CreateTexture(SolidPicture({0, 255, 0})), 4, 4, 0);
  // The circle has its centre at 2, 2 and a radius of 2, so it fills the picture of 4 x 4 pixels.
  GLES_V2_SetFishEyeParameter(state_, 0, 0, 2, 2, 2, 0, 0, 0);
  // Paints once and checks a single pixel at 200, 450. Some green there means that a view covers
  // this place.
  const auto isVisible = [&] {
    Paint();
    return context_.ReadPixels().At(kWidth / 4, kHeight * 3 / 4).green > 0;
  };
  // On a busy machine, the change can be over before the window is drawn, so try several times.
  bool vanished = false;
  for (int i = 0; i < 20 && !vanished; ++i) {
    GLES_V2_SwitchMode(state_, kFourViews, 0, false);
    ASSERT_TRUE(isVisible());
    // Moves the view so far away that nothing of it can be seen at the checked pixel.
    GLES_V2_InvisibleTransformObject(state_, kTwoViewsStripAndOverview, kPosition, 0, 0, 0, 1e6f, 0,
                                     0);
    // This switch is animated. Until it is over, GLES_V2_GetScreenMode returns the old mode, and
    // the loop checks the pixel again and again.
    GLES_V2_SwitchMode(state_, kTwoViewsStripAndOverview, 0, true);
    while (GLES_V2_GetScreenMode(state_, 0) == kFourViews) vanished |= !isVisible();
  }
  EXPECT_TRUE(vanished);
  // The shift must not outlast the mode change.
  EXPECT_TRUE(isVisible());
}

TEST_F(Windows, TurningAPageTakes36Draws) {
  GLES_V2_SetPage(state_, 1, true);
  int draws = 0;
  // The page number changes in the middle of the animation, after 18 of the 36 draws. The limit of
  // 100 ends the loop if the page doesn't turn.
  for (; GLES_V2_GetPage(state_) == 0 && draws < 100; ++draws) Paint();
  EXPECT_EQ(draws, 18);
  // Window 4 is the first one on page 1, so its colour shows that the new page has arrived.
  GLES_V2_SetTexture(state_, CreateTexture(SolidPicture(WindowColour(4))), 4, 4, 4);
  for (; draws < 36; ++draws) Paint();
  Paint();
  EXPECT_TRUE(FindWindowCentres(context_.ReadPixels()).contains(4));

  // The animation that turns a page of windows must look the same in an embed that has been resized
  // as in one that has always had this size.
  const auto drawPageTurn = [&](int width, int height) {
    GLES_STRUCT* const state = GLES_V2_Init(width, height, 0, 0, nullptr, nullptr);
    // For the embed that was created with the full size, this call changes nothing. The other one
    // grows from 100 x 300 and must draw the same.
    GLES_V2_ResizeView(state, kWidth, kHeight);
    GLES_V2_SetTexture(state, CreateTexture(SolidPicture(WindowColour(0))), 4, 4, 0);
    GLES_V2_SetPage(state, 1, true);
    // Draws only the first step of the animation, in which a size left over from the creation
    // would be visible.
    GLES_V2_InternalDraw(state, 0);
    GLES_V2_Destroy(state);
    return context_.ReadPixels();
  };
  EXPECT_LT(MeanColourDifference(drawPageTurn(kWidth, kHeight), drawPageTurn(100, 300)), 0.1);

  // Turning a page must not crash in an embed without a size.
  GLES_V2_SetPage(state_, 0, true);
  GLES_V2_ResizeView(state_, -1, 0);
  Paint();
}

// --- Pictures from other threads

connection::Picture ToConnectionPicture(const Picture& picture) {
  // Copies the pixels into a shared buffer, so the result stays valid after the source picture has
  // gone.
  connection::Picture delivered;
  delivered.width = picture.width;
  delivered.height = picture.height;
  // The deleter must be given because a shared_ptr to a single uint8_t would use delete, which is
  // wrong for an array.
  const std::shared_ptr<uint8_t> rgba(new uint8_t[picture.rgba.size()],
                                      std::default_delete<uint8_t[]>());
  std::copy(picture.rgba.begin(), picture.rgba.end(), rgba.get());
  delivered.rgba = rgba;
  return delivered;
}

// One thread per window sends pictures as fast as it can. Tasks from one window must not keep the
// others from being drawn.
TEST_F(Windows, AllWindowsAreDrawnWhileCamerasSendWithoutPause) {
  GLES_V2_SetSplitMode(state_, 12, 0);
  Paint();
  // Declared before the threads, so it still exists while their destructors wait for them.
  std::atomic<bool> stop = false;
  std::vector<std::jthread> cameras;
  for (int window = 0; window < kWindowCount; ++window) {
    // Connection numbers start at 1 here, so they differ from the window numbers and none is 0.
    state_->queue.SetWindowConnection(window, window + 1);
    // The window is captured by value because the loop variable changes while the threads run.
    cameras.emplace_back([&, window] {
      const connection::Picture picture = ToConnectionPicture(SolidPicture(WindowColour(window)));
      while (!stop) manager_->delivery->OnPicture(window + 1, window, picture);
    });
  }
  for (int paint = 0; paint < 5; ++paint) Paint();
  while (FindWindowCentres(context_.ReadPixels()).size() < kWindowCount) Paint();
  // The threads check only this flag. Without it, the jthread destructors at the end of the test
  // would wait forever.
  stop = true;
}

// Most pictures for hidden windows are never uploaded to a texture.
TEST_F(Windows, AWindowThatBecomesVisibleShowsItsNewestPicture) {
  // Window 10 isn't on the first page of four windows, so its pictures arrive while it is hidden.
  constexpr int kWindow = 10, kConn = 7;
  state_->queue.SetWindowConnection(kWindow, kConn);
  for (const int colour : {1, 2, 3}) {
    manager_->delivery->OnPicture(kConn, kWindow,
                                  ToConnectionPicture(SolidPicture(WindowColour(colour))));
    Paint();
    EXPECT_TRUE(FindWindowCentres(context_.ReadPixels()).empty());
  }
  // With 16 windows per page, window 10 becomes visible. No further picture is sent, so the newest
  // one must have been kept.
  GLES_V2_SetSplitMode(state_, 6, 0);
  Paint();  // the last draw with the old layout
  Paint();
  const auto shown = FindWindowCentres(context_.ReadPixels());
  EXPECT_EQ(shown.size(), 1);
  // The 3 comes from the colour of the last picture, not from the window, which has number 10.
  EXPECT_TRUE(shown.contains(3));
}

// A stream can change the size of its pictures, and the lens circle is in pixels of its picture.
TEST_F(Windows, EachPictureIsShownWithItsOwnLensCircle) {
  constexpr int kWindow = 0, kConn = 7;
  GLES_V2_SwitchMode(state_, 1, kWindow, false);
  state_->queue.SetWindowConnection(kWindow, kConn);
  manager_->delivery->OnPicture(kConn, kWindow,
                                ToConnectionPicture(test_support::CompassPicture(256, 256)));
  Paint();
  const Picture shown = context_.ReadPixels();
  manager_->delivery->OnPicture(kConn, kWindow,
                                ToConnectionPicture(test_support::CompassPicture(64, 64)));
  GLES_V2_InternalDraw(state_, 0);  // the new picture is still queued
  // If the lens circle of the small picture were applied on arrival, the large picture would now
  // be drawn with the wrong circle.
  EXPECT_EQ(context_.ReadPixels().rgba, shown.rgba);
  Paint();
  // The small picture shows the same scene less sharply, so a small difference is allowed.
  EXPECT_LT(MeanColourDifference(context_.ReadPixels(), shown), 5);

  connection::Picture misplaced = ToConnectionPicture(test_support::CompassPicture(256, 256));
  // The centre lies far outside the picture of 256 x 256 pixels. The circle must be ignored, so
  // the view has to look exactly as it did without lens data.
  misplaced.lens = {.x = 1280, .y = 1280, .radius = 1270};
  manager_->delivery->OnPicture(kConn, kWindow, misplaced);
  Paint();
  EXPECT_EQ(context_.ReadPixels().rgba, shown.rgba);
}

// The part of a lens circle that lies outside the picture can't be dewarped.
TEST_F(Windows, TheLensCircleIsLimitedToThePicture) {
  constexpr int kWindow = 0, kConn = 7, kSize = 200;
  // The radius is cut to the nearest edge: with the centre at 90, 80 it is 80, the distance to the
  // top, and at 90, 120 it is 200 - 120 = 80, the distance to the bottom. A centre outside the
  // picture or a radius of 0 gives the largest circle around the middle.
  const struct {
    media::LensCircle reported, shown;
  } kCircles[] = {{{100, 100, 90}, {100, 100, 90}},
                  {{90, 80, 95}, {90, 80, 80}},
                  {{90, 120, 95}, {90, 120, 80}},
                  {{300, 100, 90}, {100, 100, 100}},
                  {{100, 100, 0}, {100, 100, 100}}};
  GLES_V2_SetInstallMode(state_, 0, kWindow);
  state_->queue.SetWindowConnection(kWindow, kConn);
  for (const auto& [reported, shown] : kCircles) {
    connection::Picture picture = ToConnectionPicture(Picture(kSize, kSize));
    picture.lens = reported;
    manager_->delivery->OnPicture(kConn, kWindow, picture);
    // Takes the picture from the queue in place of a draw, so the circle can be read as the window
    // would get it.
    state_->queue.ProcessQueue(
        [](auto&&...) { return true; },
        [&](int, const connection::Picture& delivered) { picture = delivered; });
    EXPECT_THAT((std::vector{picture.lens.x, picture.lens.y, picture.lens.radius}),
                testing::ElementsAre(shown.x, shown.y, shown.radius))
        << reported.x << ", " << reported.y << ", " << reported.radius;
  }
}

// When a window changes to another connection, the old connection can still send a few pictures.
TEST_F(Windows, AWindowIgnoresPicturesOfItsPreviousConnection) {
  constexpr int kWindow = 2;
  const long oldConn = GLES_V2_ConnectVideo(manager_, "127.0.0.1:1", nullptr, 0, 0, kWindow);
  // The second connection to the same window replaces the first, which from now on counts as old.
  const long newConn = GLES_V2_ConnectVideo(manager_, "127.0.0.1:1", nullptr, 0, 0, kWindow);
  // Paints first, because a delivered picture becomes a texture only when the queue is processed.
  const auto isShown = [&] {
    Paint();
    int width = 0, height = 0;
    return GLES_V2_GetTexture(state_, &width, &height, kWindow) != 0;
  };
  manager_->delivery->OnPicture(oldConn, kWindow,
                                ToConnectionPicture(SolidPicture(WindowColour(0))));
  EXPECT_FALSE(isShown());
  manager_->delivery->OnPicture(newConn, kWindow,
                                ToConnectionPicture(SolidPicture(WindowColour(0))));
  // The old connection's late message about its end must not clear the window either.
  manager_->delivery->OnStatus(oldConn, kWindow, connection::NET_STATUS_CLOSED, 0);
  EXPECT_TRUE(isShown());
}

// A file player replaces the live video of a connection. The connection is closed afterwards.
TEST_F(Windows, AFilePlayerKeepsItsWindowWhenTheConnectionIsClosed) {
  constexpr long kPlayer = 7;
  const long conn = GLES_V2_ConnectVideo(manager_, "127.0.0.1:1", nullptr, 0, 0, 0);
  state_->queue.SetWindowPlayer(0, kPlayer);
  // The window now belongs to the player, so closing the connection must leave it alone.
  GLES_V2_CloseVideo(manager_, 0, 0, conn);
  EXPECT_TRUE(state_->queue.IsWindowShowingVideoOf(0, kPlayer));
  state_->queue.ClearWindowPlayer(0, kPlayer);
  // When the player ends, the window must not go back to a connection that was closed in the
  // meantime.
  EXPECT_FALSE(state_->queue.IsWindowShowingVideoOf(0, conn));
}

// An application can create a second render state for the same connections and destroy it again.
TEST_F(Windows, VideoReturnsToTheFirstRenderStateWhenTheSecondIsDestroyed) {
  const long conn = GLES_V2_ConnectVideo(manager_, "127.0.0.1:1", nullptr, 0, 0, 2);
  // The second render state takes over the manager's video and is destroyed at once.
  GLES_V2_Destroy(GLES_V2_Init(kWidth, kHeight, 0, 0, manager_, nullptr));
  manager_->delivery->OnPicture(conn, 2, ToConnectionPicture(SolidPicture(WindowColour(0))));
  Paint();
  int width = 0, height = 0;
  // The picture is delivered after that, so it can arrive only if the manager has gone back to the
  // first render state.
  EXPECT_NE(GLES_V2_GetTexture(state_, &width, &height, 2), 0u);
}

// A view must follow moving objects again after its window has shown the plain picture for a while.
TEST_F(Windows, AFisheyeViewFollowsMovingObjects) {
  constexpr int kWindow = 2;
  constexpr int kRotation = 2;
  int step = 0, top = 50;
  const auto show = [&](const Picture& picture) {
    manager_->delivery->OnPicture(1, kWindow, ToConnectionPicture(picture));
    Paint();
  };
  // Moves a white square 30 pixels to the right with every third picture and starts again at the
  // left after ten positions. Step 3 draws it at 30, step 29 at 270 and step 30 at 0.
  const auto moveObject = [&] {
    Picture picture(400, 400);
    picture.Fill(++step / 3 % 10 * 30, top, 80, 80, {255, 255, 255});
    show(picture);
  };
  const auto getRotation = [&] {
    std::array<float, 3> xyz{};
    GLES_V2_GetObjectPositionWeb(state_, xyz.data(), kRotation, 0, 0, kWindow);
    return xyz;
  };
  // Sends pictures until the view's rotation changes, but at most the given number. Returns
  // whether it has changed.
  const auto viewFollowsObject = [&](int pictures) {
    GLES_V2_SwitchMode(state_, 1, kWindow, false);
    GLES_V2_CleanAnimation(state_, kWindow);
    // Read after the mode switch, so a rotation caused by the switch itself doesn't count as
    // following.
    const auto before = getRotation();
    for (const int first = step; getRotation() == before && step < first + pictures;) moveObject();
    return getRotation() != before;
  };

  state_->queue.SetWindowConnection(kWindow, 1);
  // The circle around 200, 200 with a radius of 200 fills the pictures of 400 x 400 pixels.
  GLES_V2_SetFishEyeParameter(state_, 0, kWindow, 200, 200, 200, 0, 0, 0);
  GLES_V2_StartMotionTracking(state_, kWindow);
  EXPECT_TRUE(viewFollowsObject(1000));
  GLES_V2_SwitchMode(state_, 0, kWindow, false);
  // The object keeps moving while the window shows the plain picture. Tracking must work again
  // afterwards.
  for (int i = 0; i < 50; ++i) moveObject();
  EXPECT_TRUE(viewFollowsObject(1000));

  // After tracking was switched off and on again, the view must follow a new object.
  GLES_V2_StopMotionTracking(state_, kWindow);
  // The new object moves in a lower part of the picture, so what was known of the old one is of no
  // use.
  top = 300;
  GLES_V2_StartMotionTracking(state_, kWindow);
  // Shows pictures without an object first, so that the object appears as something new.
  for (int i = 0; i < 6; ++i) show(Picture(400, 400));
  // 30 pictures are one pass over the ten positions, so the tracking must react much sooner than
  // in the checks above.
  EXPECT_TRUE(viewFollowsObject(30));
}

TEST_F(Windows, EqualDistortionTablesAreSharedUntilNoWindowNeedsThem) {
  constexpr distortion_num kTable[] = {{0, 0}, {50, 50}, {95, 90}};
  SharedDistortion shared = state_->FindOrAddDistortionTable(kTable, 3, 90);
  EXPECT_EQ(state_->FindOrAddDistortionTable(kTable, 3, 90), shared);
  // A different last number alone must lead to a table of its own.
  EXPECT_NE(state_->FindOrAddDistortionTable(kTable, 3, 91), shared);
  // A weak pointer observes the table without keeping it alive. It expires only if the render
  // state holds no owning pointer of its own.
  const std::weak_ptr<const DistortionTable> unused = shared;
  shared.reset();
  EXPECT_TRUE(unused.expired());
}

TEST_F(Windows, OtherThreadsCanUploadPicturesAndReadPixels) {
  // The size is odd on purpose: the colour planes then need 8 values per row, which is 15 / 2
  // rounded up.
  constexpr int kSize = 15;
  constexpr int kHalf = 8;
  // A red picture in YUV format. Two of its columns have another colour.
  const std::vector<uint8_t> y(kSize * kSize, 81);
  std::vector<uint8_t> u(kHalf * kHalf, 90), v(kHalf * kHalf, 240);
  // Swaps the two colour values in column 6 of each row, which covers columns 12 and 13 of the
  // picture. With a wrong row length this stripe would run diagonally through the picture and
  // could reach the pixels read below.
  for (int row = 0; row < kHalf; ++row) std::swap(u[row * kHalf + 6], v[row * kHalf + 6]);
  std::vector<uint8_t> pixels(4 * 10 * 10);
  PaintWhile([&] {
    while (pixels[0] == 0) {  // the calls can time out on a busy machine
      GLES_V2_UpdateTextureYUV(state_, y.data(), u.data(), v.data(), kSize, kSize, 2);
      GLES_V2_GetScreenRawData(state_, pixels.data(), pixels.size(), 100, 100, 10, 10);
    }
  });
  // The tolerance of 2 allows for rounding in the conversion from YUV to RGB.
  EXPECT_NEAR(pixels[0], 255, 2);
  EXPECT_NEAR(pixels[1], 0, 2);
  EXPECT_NEAR(pixels[2], 0, 2);

  const std::vector<uint8_t> before = pixels;
  PaintWhile([&] {
    // 11 x 10 pixels need 440 bytes, but the buffer has 400. The second call asks for a pixel
    // beyond the right edge. Neither may write anything.
    GLES_V2_GetScreenRawData(state_, pixels.data(), pixels.size(), 0, 0, 11, 10);
    GLES_V2_GetScreenRawData(state_, pixels.data(), pixels.size(), kWidth + 1, 0, 1, 1);
  });
  EXPECT_EQ(pixels, before);
}

TEST_F(Windows, AnUploadTimesOutWhenNothingIsPainted) {
  const std::vector<uint8_t> picture(4 * 16 * 16);
  // This thread is the one that would have to carry out the upload, so the call can end only by
  // its time limit.
  GLES_V2_UpdateTextureRGBA(state_, picture.data(), 16, 16, 0);
  GLES_V2_ForceDraw(state_, 0);
  Paint();
  int width = 0, height = 0;
  // The upload that timed out must not happen later, because by then the caller may have freed the
  // pixels.
  EXPECT_EQ(GLES_V2_GetTexture(state_, &width, &height, 0), 0u);
}

// Close must wait until no other thread uses the queue any more, because the queue is then
// destroyed.
TEST(Queue, CloseReleasesAllThreadsThatWaitForTheirTask) {
  // Repeats the test because the critical moment depends on how the threads happen to run.
  for (int i = 0; i < 20; ++i) {
    constexpr int kThreads = 8;
    // Counts the queued tasks, so that Close is called only when all eight threads have handed in
    // theirs.
    std::latch queuedTasks(kThreads);
    auto queue = std::make_unique<GlQueue>([&](int) { queuedTasks.count_down(); });
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      // Nothing processes the queue, so a task can't run and the waiting call must return false.
      threads.emplace_back(
          [&queue = *queue] { EXPECT_FALSE(queue.RunOnMainThreadAndWait([] {})); });
    }
    queuedTasks.wait();
    queue->Close();
    // Destroys the queue before the threads are joined. If Close returned too early, a thread
    // could still be using it.
    queue.reset();
    for (std::thread& thread : threads) thread.join();
  }
}

TEST_F(Windows, DestroyingAConnectionClearsItsWindow) {
  const auto connect = [&](int window) {
    return GLES_V2_ConnectVideo(manager_, "127.0.0.1:1", "admin:pw", 0, 0, window);
  };
  // A window that isn't visible gets no connection, and the result is 0.
  EXPECT_EQ(connect(40), 0);  // only four windows are visible
  const long conn = connect(2);
  EXPECT_EQ(manager_->connections.GetScreenIndex(conn), 2);
  manager_->delivery->OnPicture(conn, 2, ToConnectionPicture(SolidPicture(WindowColour(0))));
  Paint();
  int width = 0, height = 0;
  EXPECT_NE(GLES_V2_GetTexture(state_, &width, &height, 2), 0u);
  GLES_V2_DestroyConnector(manager_, conn);
  EXPECT_EQ(manager_->connections.GetScreenIndex(conn), -1);
  // There is no paint in between, so the texture must be gone when GLES_V2_DestroyConnector
  // returns.
  EXPECT_EQ(GLES_V2_GetTexture(state_, &width, &height, 2), 0u)
      << "the last picture is still there";
}

TEST_F(Windows, ExportedFunctionsAcceptNullPointers) {
  // The point is in the lower right quarter, which is window 3. It must be selected even though
  // the caller doesn't want its number.
  GLES_V2_MouseDown(state_, 700, 500, nullptr);
  EXPECT_EQ(GLES_V2_GetSelected(state_), 3);
  EXPECT_EQ(GLES_V2_GetTexture(state_, nullptr, nullptr, 3), 0u);
  // The length of 5 doesn't match the missing data, which must not be read.
  GLES_V2_SendData(manager_, nullptr, 5, GLES_V2_CreateConnector(manager_), 0);
}

TEST_F(Windows, TheLoadingRingDisappearsWhenTheConnectionFails) {
  constexpr int kWindow = 2;
  constexpr long kConn = 7;
  // Each of these results means that no picture will come, so the window must stop asking for new
  // draws.
  for (const auto status : {connection::NET_STATUS_CONNECTFAIL, connection::NET_STATUS_AUTHOFAIL,
                            connection::NET_STATUS_TIMEOUT}) {
    state_->queue.SetWindowConnection(kWindow, kConn);
    GLES_V2_StartLoadingAnimation(state_, kWindow);
    EXPECT_TRUE(state_->GetWindow(kWindow).NeedsContinuousRedraw());
    manager_->delivery->OnStatus(kConn, kWindow, status, 0);
    // Checked without a paint, so the status has to take effect during the call itself.
    EXPECT_FALSE(state_->GetWindow(kWindow).NeedsContinuousRedraw()) << status;
  }
}

TEST_F(Windows, TheAddressOfAConnectorManagerLeadsToItsConnections) {
  // Reads the first bytes of the manager as a pointer. This works only as long as its first field
  // points to the connections, so no field may be put before it.
  EXPECT_EQ(*reinterpret_cast<ConnectManager2**>(manager_), &manager_->connections);
}

TEST_F(Windows, ARenderStateCanBeDestroyedWhileConnectionsUseIt) {
  // Created after the fixture's render state and destroyed below while both threads are delivering
  // to the manager.
  GLES_STRUCT* const otherState = GLES_V2_Init(kWidth, kHeight, 0, 0, manager_, nullptr);
  const long conn = GLES_V2_ConnectVideo(manager_, "127.0.0.1:1", "admin:pw", 0, 0, 2);
  std::atomic<bool> stop = false;
  std::jthread pictureThread([&] {
    const connection::Picture picture = ToConnectionPicture(SolidPicture(WindowColour(0)));
    while (!stop) manager_->delivery->OnPicture(conn, 2, picture);
  });
  // Sends lens data at the same time as the pictures, since it reaches a window in a different
  // way.
  std::jthread lensThread([&] {
    const FisheyeCircle circle{};
    const std::vector<distortion_num> table(200);
    while (!stop) GLES_OnFishEyeParameter(conn, &circle, table.data(), 200, 2, 1, manager_);
  });
  GLES_V2_Destroy(otherState);
  for (int i = 0; i < 20; ++i) {
    // Lives for one pass only, so its destructor runs while the threads may be using it.
    const auto newState = std::make_unique<GLES_STRUCT>();
    manager_->delivery->AddRenderState(newState.get());
    // Gives the threads a chance to use the new render state before it goes away.
    std::this_thread::sleep_for(1ms);
  }
  // The connection is closed while pictures and lens data for it are still arriving.
  GLES_V2_CloseVideo(manager_, 0, 0, conn);
  stop = true;
}

TEST_F(Windows, ANewRenderStateAtAnOldAddressDoesNotGetTheOldOnesVideo) {
  // The optional keeps its value in fixed storage, so emplacing again destroys the old render
  // state and builds the next at the same address.
  const auto renderState = std::make_unique<std::optional<GLES_STRUCT>>();
  manager_->delivery->AddRenderState(&renderState->emplace());
  EXPECT_EQ(manager_->delivery->CurrentRenderState(), &**renderState);
  // Destroy the render state and create an unrelated one at the same address.
  renderState->emplace();
  // The manager must notice that the one it knew is gone. Comparing addresses wouldn't be enough,
  // as the unrelated one has the same address.
  EXPECT_EQ(manager_->delivery->CurrentRenderState(), state_);
}

// --- Lenses

TEST_F(Windows, AWindowAppliesTheLensDataOfItsCamera) {
  constexpr int kPictureSize = 400;
  // The first window gets its lens data as a camera reports it, the second through the exported
  // functions and the third not at all. The first two must look alike and differ from the third.
  constexpr int kReported = 1, kSet = 2, kUnset = 3;
  Picture picture(kPictureSize, kPictureSize);
  test_support::PaintTestPicture(picture, 0, 0);
  for (const int window : {kReported, kSet, kUnset}) {
    GLES_V2_SetTexture(state_, CreateTexture(picture), kPictureSize, kPictureSize, window);
    GLES_V2_SwitchMode(state_, 3, window, false);
  }
  // Cuts one window out of the view, so that windows at different places can be compared pixel by
  // pixel.
  const auto getWindowPicture = [&](int window) {
    const Picture view = context_.ReadPixels();
    const PixelRect rect = *state_->WindowRect(window);
    Picture windowPicture(rect.width, rect.height);
    for (int y = 0; y < rect.height; ++y) {
      for (int x = 0; x < rect.width; ++x) {
        windowPicture.Fill(x, y, 1, 1, view.At(rect.left + x, rect.top + y));
      }
    }
    return windowPicture;
  };
  const auto difference = [&](int a, int b) {
    return MeanColourDifference(getWindowPicture(a), getWindowPicture(b));
  };

  FisheyeCircle oneLens{.installMode = 2};
  // Stores the centre and the radius in whole pixels. The three angles are 0.
  for (int i = 0; const int value : {180, 220, 150, 0, 0, 0}) oneLens.lenses[0][i++].whole = value;
  GLES_OnFishEyeParameter(7, &oneLens, nullptr, 0, kReported, 0, manager_);
  GLES_V2_SetFishEyeParameter(state_, 0, kSet, 180, 220, 150, 0, 0, 0);
  Paint();
  EXPECT_LT(difference(kReported, kSet), 0.1);
  // Guards against a comparison that succeeds only because lens data has no effect at all.
  EXPECT_GT(difference(kReported, kUnset), 1);

  FisheyeCircle twoLenses{.installMode = 1};
  // With two lenses, the centre and the radius are fractions, not pixels.
  constexpr float kLenses[2][6] = {{-0.9f, 0, 0.8f, 3, 0, 0}, {0.9f, 0.1f, 0.7f, 0, 5, 0}};
  constexpr distortion_num kTable[] = {{0, 0}, {45, 0.6f}, {95, 0.9f}};
  // Only these two windows are switched by hand. The reported data must switch the first window to
  // two lenses itself.
  GLES_V2_SetDualMode(state_, 1, kSet);
  GLES_V2_SetDualMode(state_, 1, kUnset);
  // The 0.9 is also the second number of the table's last entry. The report below passes the table
  // without such a separate value.
  GLES_V2_SetDistortionParameter(state_, kTable, 3, kSet, 0.9f);
  for (const int lens : {0, 1}) {
    const auto& [x, y, radius, angle1, angle2, angle3] = kLenses[lens];
    GLES_V2_SetFishEyeParameter(state_, lens, kSet, x, y, radius, angle1, angle2, angle3);
    for (int i = 0; i < 6; ++i) twoLenses.lenses[lens][i].fraction = kLenses[lens][i];
  }
  GLES_OnFishEyeParameter(7, &twoLenses, kTable, 3, kReported, 1, manager_);
  Paint();
  EXPECT_LT(difference(kReported, kSet), 0.1);
  EXPECT_GT(difference(kReported, kUnset), 1);

  // A notice without lens data must still set the install mode and end the mode with two lenses.
  OnFisheyeNotify(7, 0, kReported, manager_);
  EXPECT_FALSE(state_->GetWindow(kReported).DualMode());
  EXPECT_EQ(GLES_V2_GetInstallMode(state_, kReported), 0);
  // The number is one past the last window, so this report must be ignored.
  GLES_OnFishEyeParameter(7, &oneLens, nullptr, 0, kWindowCount, 0, manager_);
  // The modes come from the single lens, the two lenses and the notice. The ignored report must
  // not add a fourth entry.
  EXPECT_THAT(reportedInstallModes_, testing::ElementsAre(2, 1, 0));
}

// --- Recordings from files

TEST_F(Windows, AWindowPlaysARecordingFileAndThenShowsItsConnectionAgain) {
  const std::string path = testing::TempDir() + std::to_string(getpid()) + ".rec";
  std::ofstream(path, std::ios::binary) << test_support::DeviceRecording().FileContents();
  // Static because the callback can't capture anything and gets no user pointer.
  static std::atomic<int> duration = 0;
  constexpr long kCamera = 7;
  // Gives the window a live connection first, to which it has to return after the recording.
  state_->queue.SetWindowConnection(0, kCamera);
  const long player =
      GLES_V2_TF_PlayFile(state_, path.c_str(), [](int, int seconds, int) { duration = seconds; });
  ASSERT_NE(player, 0);
  EXPECT_EQ(GLES_V2_TF_GetFileDuration(player), 60);
  // Paints until the window has a texture and returns its size, or 0 x 0 if none arrives within 30
  // seconds.
  const auto waitForPicture = [&] {
    int width = 0, height = 0;
    const auto deadline = base::Clock::now() + 30s;
    while (GLES_V2_GetTexture(state_, &width, &height, 0) == 0 && base::Clock::now() < deadline) {
      Paint();
    }
    return std::pair(width, height);
  };
  EXPECT_EQ(waitForPicture(), std::pair(640, 320));

  // A seek must bring a new picture, even if the player has already read the file to its end.
  GLES_V2_SetTexture(state_, 0, 0, 0, 0);
  // The texture was removed just before, so the wait below can succeed only with a picture that
  // arrives after this.
  EXPECT_EQ(GLES_V2_TF_SeekFile(player, 30), 0);
  EXPECT_EQ(waitForPicture(), std::pair(640, 320));
  EXPECT_FALSE(state_->queue.IsWindowShowingVideoOf(0, kCamera));
  EXPECT_EQ(GLES_V2_TF_CloseFile(player), 0);
  EXPECT_EQ(duration, 60);
  // The window goes back to its connection only while paints go on, so keep painting for up to 30
  // seconds.
  const auto deadline = base::Clock::now() + 30s;
  while (!state_->queue.IsWindowShowingVideoOf(0, kCamera) && base::Clock::now() < deadline)
    Paint();
  EXPECT_TRUE(state_->queue.IsWindowShowingVideoOf(0, kCamera))
      << "the live video isn't shown again";

  std::filesystem::remove(path);
  // A missing file gives player 0, and 0 isn't accepted as a player by the seek.
  EXPECT_EQ(GLES_V2_TF_PlayFile(state_, path.c_str(), nullptr), 0);
  EXPECT_EQ(GLES_V2_TF_SeekFile(0, 1), -1);
}

// --- Structures and callbacks of applications

TEST(Records, HaveTheMemoryLayoutThatApplicationsExpect) {
  // Applications fill in this structure themselves, so its fields must stay where they are.
  // Exactly eight pointer-sized fields come before this one.
  EXPECT_EQ(offsetof(GLES_Callback, onRawFrame), 8 * sizeof(void*));
  EXPECT_EQ(offsetof(GLES_Callback, onAudioData), 10 * sizeof(void*));
  EXPECT_EQ(sizeof(GLES_Callback), 12 * sizeof(void*));
  EXPECT_EQ(offsetof(GLES_InitParam, logoPath), 1024u);
  EXPECT_EQ(offsetof(GLES_InitParam, user), 2048u);
  EXPECT_EQ(offsetof(GLES_InitParam, onCaptureDone), 2048 + 2 * sizeof(void*));
  // One install mode and two lenses with six values each make 13 numbers. This holds only if the
  // whole and fractional forms of a value share the same four bytes.
  EXPECT_EQ(sizeof(FisheyeCircle), 13 * sizeof(int32_t));
}

TEST(Applications, GetOnFirstFrameBeforeOnRawFrame) {
  std::string calls;
  // Both callbacks append to the same string, so it shows their order as well as their number.
  GLES_Callback callbacks{
      .user = &calls,
      .onFirstFrame = [](long, bool, int, int, long,
                         void* user) { *static_cast<std::string*>(user) += "first, "; },
      .onRawFrame = [](long, const unsigned char*, int, int, int, long,
                       void* user) { *static_cast<std::string*>(user) += "picture"; }};
  GLES_ConnectorManager* const manager = GLES_V2_CreateConnectorManager(nullptr, &callbacks);
  connection::Picture picture;
  picture.isFirstOfStream = true;
  // There is no render state here, so the callbacks must be called even if nothing can be drawn.
  manager->delivery->OnPicture(7, 0, picture);
  GLES_V2_DestroyConnectorManager(manager);
  EXPECT_EQ(calls, "first, picture");
}

// --- Finding the bright part of a picture

TEST(PictureTools, DetectCropFindsTheBrightPart) {
  constexpr int kSize = 30;
  Picture picture(kSize, kSize);
  picture.Fill(12, 12, 6, 6, {200, 200, 200});
  std::vector<uint8_t> grey;
  // The picture is grey, so the red value of each pixel is also its brightness.
  for (size_t i = 0; i < picture.rgba.size(); i += 4) grey.push_back(picture.rgba[i]);
  int box[4];
  // Fills the box and returns a matcher for its four numbers: left, top, right and bottom.
  const auto detectCrop = [&](int threshold) {
    GLES_V2_DetectCrop(grey.data(), kSize, kSize, &box[0], &box[1], &box[2], &box[3], threshold);
    return testing::ElementsAreArray(box);
  };
  // The right and bottom edges are inclusive: 12 + 6 - 1 = 17.
  EXPECT_THAT((std::vector{12, 12, 17, 17}), detectCrop(100));
  // A pixel must be brighter than the threshold, so 200 finds nothing in a square of brightness
  // 200. The box then keeps its starting values, in which left is greater than right.
  EXPECT_THAT((std::vector{kSize - 1, kSize, 0, 0}), detectCrop(200));

  // The four numbers are edges, not a size, so 30 is still allowed for the right and the bottom.
  const int inside[] = {0, 3, kSize, kSize};
  GLES_V2_DetectCropRGBA(picture.rgba.data(), kSize, kSize, inside, box, 100);
  EXPECT_THAT(box, testing::ElementsAre(12, 12, 17, 17));
  const int outside[] = {0, 3, kSize + 1, kSize};
  // A marker that shows whether the box is written. An area that reaches one pixel beyond the
  // picture must leave it unchanged.
  box[0] = -5;
  GLES_V2_DetectCropRGBA(picture.rgba.data(), kSize, kSize, outside, box, 100);
  EXPECT_EQ(box[0], -5);
}

}  // namespace
