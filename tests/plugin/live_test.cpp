// Tests live video from the camera's frames to the pixels of the page.
#include <EGL/egl.h>
#include <dlfcn.h>
#include <gmock/gmock.h>

#include "page.h"

namespace {

// Read by the replacement function below. That function has to stand outside the unnamed
// namespace, because the plug-in's calls reach it by its global name.
bool contextCreationFails = false;

}  // namespace

// Replaces the function of the EGL library, so that creating a context can fail.
EGLContext eglCreateContext(EGLDisplay display, EGLConfig config, EGLContext shared,
                            const EGLint* attributes) {
  // RTLD_NEXT skips this definition and finds the one in the EGL library. With an ordinary lookup,
  // the function would find and call itself. The search is done once, at the first call.
  static const auto createContext =
      reinterpret_cast<decltype(&eglCreateContext)>(dlsym(RTLD_NEXT, "eglCreateContext"));
  // EGL_NO_CONTEXT is also what the library returns when it can't create a context.
  return contextCreationFails ? EGL_NO_CONTEXT : createContext(display, config, shared, attributes);
}

namespace {

using browser::Event;
using browser::Host;
using test_devices::BubbleCamera;
using test_devices::SoupCamera;
using test_support::Colour;
using test_support::Picture;

constexpr Colour kBlack;
constexpr Colour kRed{255, 0, 0};
constexpr Colour kGreen{0, 255, 0};
constexpr Colour kBlue{0, 0, 255};

TEST(LiveVideo, ShowsExactlyWhatTheCameraSends) {
  // The clip has the size of a window, so no pixel is scaled on its way to the page, and an exact
  // comparison is possible.
  const auto clip = test_devices::MakeClip(test_support::PaintTestPicture, WindowVideoOptions());
  // Compression changes the pixels, so the page is compared with the decoded frames and not with
  // the painted ones.
  const std::vector<Picture> decoded = test_support::DecodeVideo(clip->frames);
  // The clip is on channel 1, and channel 0 sends something else. A plug-in that ignored the
  // channel would show the wrong video.
  const BubbleCamera camera({.channels = {test_devices::GetTestStreams(), {clip}}});
  Host host({.size = kFourWindows});

  // "connect" opens no video and names no window. The page's own number from "ctx" must come back
  // in the announcement.
  host.SendCommand("connect", ConnectArguments(camera, {{"ctx", 7}}));
  const Event announced = host.WaitForEvent("OnBeforeConnect");
  const std::string conn = announced.values.Get("conn").AsString();
  EXPECT_EQ(announced.text,
            R"({"cmd":"OnBeforeConnect", "conn":")" + conn + R"(", "winIndex":-1, "usrdata":7})");
  // From now on, "usrdata" is the number of the window, and -1 means that there is none yet. After
  // "openvideo", it is 3.
  EXPECT_EQ(host.WaitForEvent("OnConnected").values.Get("usrdata").AsInt(), -1);

  host.SendCommand("openvideo", {{"conn", conn}, {"channel", 1}, {"winindex", 3}});
  const Event first = host.WaitForEvent("OnFirstFrame");
  EXPECT_EQ(first.values.Get("conn").AsString(), conn);
  EXPECT_EQ(first.values.Get("usrdata").AsInt(), 3);
  EXPECT_EQ(first.values.Get("videowidth").AsInt(), kWindowWidth);
  EXPECT_EQ(first.values.Get("videoheight").AsInt(), kWindowHeight);
  // The function finds the decoded frame that the window shows, and a negative result means that
  // there is none. Three pictures are checked, because a wrong frame might appear only after the
  // first one.
  for (int i = 0; i < 3; ++i) EXPECT_GE(FindShownPicture(host.WaitForNextPicture(), 3, decoded), 0);

  host.SendCommand("closevideo", {{"conn", conn}, {"channel", 1}});
  // The very next picture must already be empty. No remaining frame may be drawn after the
  // command.
  EXPECT_TRUE(GetWindowPicture(host.WaitForNextPicture(), 3).rgba ==
              Picture(kWindowWidth, kWindowHeight).rgba);

  // The next connect uses the same handle again.
  host.SendCommand("disconnect", {{"conn", conn}});
  host.SendCommand("connectvideo", ConnectArguments(camera, {{"winindex", 1}, {"channel", 1}}));
  EXPECT_EQ(host.WaitForEvent("OnFirstFrame").values.Get("conn").AsString(), conn);
  EXPECT_GE(FindShownPicture(host.WaitForNextPicture(), 1, decoded), 0);
}

TEST(LiveVideo, ChangesItsStreamAndItsWindow) {
  // One channel with two streams, red as stream 0 and green as stream 1. The colour thus tells
  // which stream is shown.
  const BubbleCamera camera({.channels = {{MakeSolidVideo(kRed)[0], MakeSolidVideo(kGreen)[0]}}});
  Host host({.size = kFourWindows});
  const std::string conn = ShowLiveVideo(host, camera, 0);
  EXPECT_TRUE(WaitForColour(host, 0, kRed));
  // The window -1 leaves the video where it is.
  host.SendCommand("changestreammode",
                   {{"conn", conn}, {"oldstreamid", 0}, {"streamid", 1}, {"winindex", -1}});
  EXPECT_TRUE(WaitForColour(host, 0, kGreen));
  // The old stream must also be closed at the camera, or it would go on sending frames that nobody
  // sees.
  EXPECT_TRUE(camera.WaitForRequest("close channel=0 stream=0"));

  // No stream is named, so stream 0 is opened again. The video also moves: window 2 turns red and
  // window 0 must become black.
  host.SendCommand("openvideo", {{"conn", conn}, {"winindex", 2}});
  EXPECT_TRUE(WaitForColour(host, 2, kRed));
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 0, kBlack));

  // Drops the events of the earlier streams, so that the OnFirstFrame below belongs to the next
  // command.
  host.TakeEvents();
  host.SendCommand("changestreammode", {{"conn", conn}, {"streamid", 1}, {"winindex", 1}});
  EXPECT_TRUE(WaitForColour(host, 1, kGreen));
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 2, kBlack));
  EXPECT_EQ(host.WaitForEvent("OnFirstFrame").values.Get("usrdata").AsInt(), 1);

  // The page can also select a stream while the connection shows no video.
  host.SendCommand("closevideo", {{"conn", conn}});
  // Waits until the window is empty. Otherwise the green picture of the old video could be taken
  // for the new one.
  ASSERT_TRUE(WaitForColour(host, 1, kBlack));
  // The video has been closed, but the connection still knows its last window. That is why -1
  // leads back to window 1.
  host.SendCommand("changestreammode", {{"conn", conn}, {"streamid", 1}, {"winindex", -1}});
  EXPECT_TRUE(WaitForColour(host, 1, kGreen));

  // Commands with an unknown or released handle don't change the window. Neither do invalid
  // channels.
  host.TakeEvents();
  // This connection is released at once, so its handle has the right form but no longer belongs to
  // a connection.
  host.SendCommand("connect", ConnectArguments(camera));
  const std::string releasedConn =
      host.WaitForEvent("OnBeforeConnect").values.Get("conn").AsString();
  host.SendCommand("disconnect", {{"conn", releasedConn}});
  for (const char* command : {"openvideo", "startplayback", "changestreammode"}) {
    for (const std::string& invalidConn : {std::string("12345"), releasedConn}) {
      // Both spellings of the window are sent, because the three commands don't agree on one. With
      // the wrong spelling, a command wouldn't be aimed at window 1 and the check would prove
      // little.
      host.SendCommand(command, {{"conn", invalidConn}, {"winindex", 1}, {"winIndex", 1}});
      EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 1, kGreen)) << command << invalidConn;
    }
    // Here the handle is valid and the channel isn't, so a check of the handle alone isn't enough.
    host.SendCommand(command, {{"conn", conn}, {"channel", -1}, {"winindex", 1}, {"winIndex", 1}});
    EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 1, kGreen)) << command;
  }

  // The camera doesn't have this channel.
  host.SendCommand("openvideo", {{"conn", conn}, {"channel", 7}, {"winindex", 2}});
  EXPECT_TRUE(WaitForColour(host, 2, kBlack));
}

TEST(LiveVideo, CanReturnToItsWindowAfterAReconnect) {
  const BubbleCamera camera({.channels = {MakeSolidVideo(kRed)}});
  Host host({.size = kFourWindows});
  const std::string conn = ShowLiveVideo(host, camera, 0);
  host.SendCommand("disconnect", {{"conn", conn}});
  // The new connection has the same handle as the old one, but another window.
  ASSERT_EQ(ShowLiveVideo(host, camera, 2), conn);
  ASSERT_TRUE(WaitForColour(host, 2, kRed));
  // Window 0 belonged to this handle before the reconnect. If the plug-in still remembered that,
  // it could conclude that the video is already there and leave it in window 2.
  host.SendCommand("changestreammode", {{"conn", conn}, {"winindex", 0}});
  EXPECT_TRUE(WaitForColour(host, 0, kRed));
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 2, kBlack));
}

TEST(LiveVideo, ConnectionWithoutAWindowChangesNoWindow) {
  const BubbleCamera shownCamera({.channels = {MakeSolidVideo(kRed)}});
  SoupCamera otherCamera;
  Host host({.size = kFourWindows});
  ASSERT_NE(ShowLiveVideo(host, shownCamera, 0), "");
  ASSERT_TRUE(WaitForColour(host, 0, kRed));
  host.TakeEvents();

  // No window is given, so neither this command nor the two that end the connection may touch
  // window 0.
  host.SendCommand("connect", ConnectArguments(otherCamera));
  const std::string conn = host.WaitForEvent("OnConnected").values.Get("conn").AsString();
  host.SendCommand("closevideo", {{"conn", conn}});
  host.SendCommand("disconnect", {{"conn", conn}});
  // Disconnecting takes a while. The loop checks each picture until the camera has no more links,
  // and then five further ones, as a late change could still come then.
  int picturesAfterDisconnect = 0;
  while (picturesAfterDisconnect < 5) {
    if (otherCamera.CountLinks() == 0) ++picturesAfterDisconnect;
    ASSERT_TRUE(ShowsColour(host.WaitForNextPicture(), 0, kRed));
  }
}

TEST(LiveVideo, StaysWhenThePreviousConnectionIsStopped) {
  const BubbleCamera red({.channels = {MakeSolidVideo(kRed)}});
  const BubbleCamera green({.channels = {MakeSolidVideo(kGreen)}});
  Host host({.size = kFourWindows});
  const std::string previousConn = ShowLiveVideo(host, red, 0);
  // The second camera takes over window 0 while the first one stays connected. The old handle is
  // therefore still valid, but the window is no longer its own.
  ASSERT_NE(ShowLiveVideo(host, green, 0), "");
  ASSERT_TRUE(WaitForColour(host, 0, kGreen));
  // "stopplayback" is sent twice: first while the connection exists, and again after "disconnect"
  // has released its handle.
  for (const char* command : {"stopplayback", "closevideo", "disconnect", "stopplayback"}) {
    host.SendCommand(command, {{"conn", previousConn}});
    EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 0, kGreen)) << command;
  }
}

TEST(LiveVideo, OpensInAMaximisedWindow) {
  const BubbleCamera camera({.channels = {MakeSolidVideo(kBlue)}});
  Host host({.size = kFourWindows});
  // Pressing the button selects window 3, which "switchbmax" then maximises.
  host.SendInputEvent({PP_INPUTEVENT_TYPE_MOUSEDOWN, PP_INPUTEVENT_MOUSEBUTTON_LEFT, {300, 300}});
  host.SendCommand("switchbmax");
  host.WaitForPictures(2);
  // The window -1 means the selected one, so the video opens in window 3.
  ASSERT_NE(ShowLiveVideo(host, camera, -1), "");
  EXPECT_TRUE(WaitForColour(host, 0, kBlue));     // window 3 is maximised and fills the embed
  ASSERT_NE(ShowLiveVideo(host, camera, 2), "");  // this window is hidden behind the maximised one
  host.SendCommand("switchbmax");
  host.WaitForPictures(2);
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 3, kBlue));
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 2, kBlue));
  // Window 0 was blue before only because window 3 covered its place. In the normal layout it must
  // be empty.
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 0, kBlack));
}

// The page shows four of nine windows when a camera is connected in a hidden one.
TEST(LiveVideo, BeginsOnceItsWindowIsShown) {
  // Windows 6 and 7 are in the bottom row of the layout with nine windows. Neither is among the
  // four windows that the embed shows at first.
  constexpr int kNineWindowLayout = 4, kHiddenWindow = 6, kOtherWindow = 7;
  const test_devices::Streams red = MakeSolidVideo(kRed), green = MakeSolidVideo(kGreen);
  // What the page does between connecting the camera and showing its window. This decides whether
  // the video may still begin.
  enum class Page { kWaits, kOpensVideo, kClosesVideo, kShowsOtherCamera, kDownloads };
  const struct {
    Page page;
    Colour expectedColour;
    // Counts how often the camera was asked for its video. 1 also rules out that "openvideo" and
    // the appearance of the window both open the stream, and 0 shows that nothing was fetched in
    // vain.
    int openRequests;
  } kCases[] = {{Page::kWaits, kRed, 1},
                {Page::kOpensVideo, kRed, 1},
                {Page::kClosesVideo, kBlack, 0},
                {Page::kShowsOtherCamera, kGreen, 0},
                {Page::kDownloads, kBlack, 0}};
  // Each case has its own cameras and its own host, because the requests of a camera are counted
  // from its start.
  for (const auto& [page, expectedColour, openRequests] : kCases) {
    const BubbleCamera camera({.channels = {red}});
    const BubbleCamera otherCamera({.channels = {green}});
    Host host({.size = kFourWindows});
    // Waits for the connection but not for a picture, because a hidden window may never get one.
    const auto connect = [&](const BubbleCamera& target, int window) {
      host.SendCommand("connectvideo", ConnectArguments(target, {{"winindex", window}}));
      return host.WaitForEvent("OnConnected").values.Get("conn").AsString();
    };
    // Works for the bottom row of the nine windows only. A window is 160 pixels wide, so the
    // middle of window 6 is at 0 * 160 + 80 = 80 and that of window 7 at 1 * 160 + 80 = 240.
    const auto waitForWindowColour = [&](int window, Colour colour) {
      return host.RunUntil([&] {
        const browser::Colour shownColour =
            host.WaitForNextPicture().At(window % 3 * 160 + 80, 300);
        // Compression shifts the colours a little, so a difference of up to 8 is accepted.
        return MaxChannelDifference(shownColour, {colour.red, colour.green, colour.blue}) <= 8;
      });
    };
    const std::string conn = connect(camera, kHiddenWindow);
    // The page's action comes before the layout is changed, so it concerns a video that hasn't
    // begun yet.
    if (page == Page::kClosesVideo) host.SendCommand("closevideo", {{"conn", conn}});
    if (page == Page::kShowsOtherCamera) connect(otherCamera, kHiddenWindow);
    if (page == Page::kDownloads) host.SendCommand("startdownloadplayback", {{"conn", conn}});
    // The second camera serves as a reference that must appear in every case.
    connect(otherCamera, kOtherWindow);
    host.SendCommand("splitscreen", {{"mode", kNineWindowLayout}});
    if (page == Page::kOpensVideo) {
      host.SendCommand("openvideo", {{"conn", conn}, {"winindex", kHiddenWindow}});
    }
    // This check has to come first. Once window 7 is green, the new layout is visible. Black in
    // window 6 would otherwise prove nothing, because the place could still belong to the old
    // layout.
    EXPECT_TRUE(waitForWindowColour(kOtherWindow, kGreen)) << static_cast<int>(page);
    EXPECT_TRUE(waitForWindowColour(kHiddenWindow, expectedColour)) << static_cast<int>(page);
    EXPECT_EQ(std::ranges::count(camera.GetRequests(), "open channel=0 stream=0"), openRequests)
        << static_cast<int>(page);
  }
}

// The window of a lost camera shows no loading animation.
TEST(LiveVideo, LoadingRingStopsWhenTheCameraIsLost) {
  const BubbleCamera workingCamera({.channels = {MakeSolidVideo(kRed)}});
  for (const std::string problem : {"unreachable", "wrong password", "lost"}) {
    BubbleCamera camera;
    Host host({.size = kFourWindows});
    // Window 6 isn't visible yet. It appears only after the camera is lost, and must then be empty
    // from the beginning.
    Arguments arguments = ConnectArguments(camera, {{"winindex", 6}});
    if (problem == "unreachable") arguments["connstr"] = "127.0.0.1:1";
    if (problem == "wrong password") arguments["verify"] = "admin:wrong";
    host.SendCommand("connectvideo", arguments);
    if (problem == "lost") {
      // The links may be cut only after the login. Otherwise this case would be another failed
      // connection and not a lost one.
      host.WaitForEvent("OnConnected");
      camera.DropLinks();
    }
    host.WaitForEvent("OnDisconnected");
    // The working camera in the neighbouring window provides the OnFirstFrame event that tells
    // when the new layout is in use.
    host.SendCommand("connectvideo", ConnectArguments(workingCamera, {{"winindex", 7}}));
    host.SendCommand("splitscreen", {{"mode", 4}});  // the layout with nine windows
    ASSERT_NE(host.WaitForEvent("OnFirstFrame").text, "");
    const browser::Picture page = host.WaitForNextPicture();
    int litPixels = 0;
    // These 140 x 100 pixels lie inside window 6, away from its edges, so that a frame around the
    // window isn't counted. A single pixel with another colour is enough to fail.
    for (int y = 250; y < 350; ++y) {
      for (int x = 10; x < 150; ++x) litPixels += page.At(x, y) != browser::Colour();
    }
    EXPECT_EQ(litPixels, 0) << problem;
  }
}

// Pages can hide the embed until there is something to see.
TEST(LiveVideo, IsShownWhenAHiddenEmbedAppears) {
  const BubbleCamera camera({.channels = {MakeSolidVideo(kRed)}});
  // An embed without any area. Code that works out a window from a position and the size would
  // have to divide by 0 here.
  Host host({.size = {0, 0}});
  for (const auto type :
       {PP_INPUTEVENT_TYPE_MOUSEDOWN, PP_INPUTEVENT_TYPE_MOUSEMOVE, PP_INPUTEVENT_TYPE_MOUSEUP}) {
    host.SendInputEvent({type, PP_INPUTEVENT_MOUSEBUTTON_LEFT, {1, 1}});
  }
  // The same arguments go to all four commands. The mode matters to "splitscreen", and the others
  // must cope without their own arguments.
  for (const char* command : {"postLogoPath", "startcurise", "getcurrentposition", "splitscreen"}) {
    host.SendCommand(command, {{"mode", 1}});
  }
  // The connection must succeed even though there is nothing to draw on.
  ASSERT_NE(ShowLiveVideo(host, camera, 3), "");
  host.ResizeEmbed(kFourWindows);
  EXPECT_TRUE(WaitForColour(host, 3, kRed));
}

TEST(LiveVideo, FailureIsReportedWithItsReason) {
  const BubbleCamera camera;
  Host host({.size = kFourWindows});
  // Returns the reason that the page sees. A wrong password gives 0, and an address where nobody
  // answers gives 3.
  const auto connectAndGetError = [&](const Arguments& arguments) {
    host.SendCommand("connectvideo", arguments);
    return host.WaitForEvent("OnDisconnected").values.Get("error").AsInt();
  };
  Arguments wrongPassword = ConnectArguments(camera);
  wrongPassword["verify"] = "admin:wrong";
  EXPECT_EQ(connectAndGetError(wrongPassword), 0);
  EXPECT_EQ(connectAndGetError({{"connstr", "127.0.0.1:1"}, {"verify", "admin:pw"}}), 3);

  // The camera closes the connection during the login.
  SoupCamera closingCamera;
  // The camera leaves the login unanswered, so the connection is sure to be in this state when the
  // links are cut.
  closingCamera.SetFaults({.ignoresLogin = true});
  host.SendCommand("connectvideo", ConnectArguments(closingCamera));
  // The plug-in must have sent its login before the links are cut, or the test would check an
  // earlier stage.
  EXPECT_TRUE(closingCamera.WaitForRequest("<auth"));
  closingCamera.DropLinks();
  // The same number as for an unreachable camera, and not the 0 of a wrong password.
  EXPECT_EQ(host.WaitForEvent("OnDisconnected").values.Get("error").AsInt(), 3);

  // The following list must contain the answer to the next command and nothing else.
  host.TakeEvents();
  // -1 is a valid value that stands for no particular window, so -2 is the first invalid one. The
  // command is refused at once, and no handle is announced.
  host.SendCommand("connectvideo", ConnectArguments(camera, {{"winindex", -2}}));
  const std::vector<Event> events = host.TakeEvents();
  ASSERT_EQ(events.size(), 1u);
  EXPECT_EQ(events[0].text, R"({"cmd":"OnError", "err_code":"1", "err_msg":"Invalid win index"})");
}

// --- Commands that arrive faster than their results

TEST(Bursts, LastConnectWins) {
  const BubbleCamera red({.channels = {MakeSolidVideo(kRed)}});
  const BubbleCamera green({.channels = {MakeSolidVideo(kGreen)}});
  Host host({.size = kFourWindows});
  host.SendCommand("connectvideo", ConnectArguments(red));
  const std::string conn = host.WaitForEvent("OnBeforeConnect").values.Get("conn").AsString();
  // The last round decides the result. With i = 99, 99 % 2 is 1, which means green, and 99 % 4 is
  // 3, which means window 3.
  for (int i = 0; i < 100; ++i) {
    host.SendCommand("disconnect", {{"conn", conn}});
    host.SendCommand("connectvideo",
                     ConnectArguments(i % 2 == 0 ? red : green, {{"winindex", i % 4}}));
    // The handle is free again after each "disconnect", so all 100 connections share it. Late
    // results of an old connection could thus be mistaken for those of the new one.
    ASSERT_EQ(host.WaitForEvent("OnBeforeConnect").values.Get("conn").AsString(), conn);
    // Most rounds run without waiting for a picture, and every tenth one waits. This covers
    // connections that end before they are drawn as well as some that live a little longer.
    if (i % 10 == 0) host.WaitForPictures(1);
  }
  EXPECT_TRUE(WaitForColour(host, 3, kGreen));
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 0, kBlack));
}

TEST(Bursts, VideoOpensInAWindowOfThePendingLayout) {
  const BubbleCamera camera({.channels = {MakeSolidVideo(kBlue)}});
  // Each of the nine windows has 120 x 120 pixels. Window 8 begins at (240, 240), so (300, 300) is
  // its middle.
  Host host({.size = {360, 360}});
  host.SendCommand("splitscreen", {{"mode", 4}});  // the layout with nine windows
  // No picture has been drawn with the new layout yet. The number 8 must nevertheless be accepted,
  // although the layout on the screen has no such window.
  host.SendCommand("connectvideo", ConnectArguments(camera, {{"winindex", 8}}));
  ASSERT_NE(host.WaitForEvent("OnFirstFrame").text, "");
  ASSERT_TRUE(host.RunUntil([&] { return host.WaitForNextPicture().At(300, 300).blue > 200; }));
}

TEST(Bursts, MaximisingTwiceRestoresTheLayout) {
  const BubbleCamera camera({.channels = {MakeSolidVideo(kRed)}});
  Host host({.size = kFourWindows});
  ASSERT_NE(ShowLiveVideo(host, camera, 0), "");
  // EventNumber is 1 when a window has been maximised and 0 when the layout has been restored.
  const auto waitForMaxEvent = [&] {
    return host.WaitForEvent("OnMaxEvent").values.Get("EventNumber").AsInt();
  };
  const auto toggleMaximised = [&] {
    host.SendCommand("switchbmax");
    return waitForMaxEvent();
  };
  // The two commands follow each other without waiting for a picture. The second must undo the
  // first even if the maximised window was never drawn.
  EXPECT_EQ(toggleMaximised(), 1);
  EXPECT_EQ(toggleMaximised(), 0);
  host.WaitForPictures(2);
  EXPECT_TRUE(WaitForColour(host, 0, kRed));
  // Window 3 is empty in the normal layout. When window 0 is maximised, it covers this place and
  // makes it red, so this one pixel area tells the two states apart.
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 3, kBlack));

  EXPECT_EQ(toggleMaximised(), 1);
  host.WaitForPictures(2);
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 3, kRed));
  EXPECT_EQ(toggleMaximised(), 0);
  host.WaitForPictures(2);
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 3, kBlack));

  // The layout with a single window also maximises the selected window. When "splitscreen" is sent
  // again, the window stays maximised. "switchbmax" would restore the previous layout.
  for (int i = 0; i < 2; ++i) {
    host.SendCommand("splitscreen", {{"mode", 0}});
    host.WaitForPictures(2);
  }
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 3, kRed));
  // The two "splitscreen" commands may report 1 only once. A second 1 would still be waiting and
  // would be found two lines below, where 0 is expected.
  EXPECT_EQ(waitForMaxEvent(), 1);
  // Mode 1 leaves the single window, which reports 0, and mode 0 maximises it again, which reports
  // 1. Both events are read after both commands, so none may be lost.
  for (const int mode : {1, 0}) host.SendCommand("splitscreen", {{"mode", mode}});
  EXPECT_EQ(waitForMaxEvent(), 0);
  EXPECT_EQ(waitForMaxEvent(), 1);
  EXPECT_EQ(toggleMaximised(), 0);
  host.WaitForPictures(2);
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 3, kBlack));
}

// --- Several embeds, and lost OpenGL contexts

TEST(Embeds, SurviveLostContextsAndTheEndOfOtherEmbeds) {
  const BubbleCamera red({.channels = {MakeSolidVideo(kRed)}});
  const BubbleCamera green({.channels = {MakeSolidVideo(kGreen), MakeSolidVideo(kBlue)}});
  Host host({.size = kFourWindows});
  // Both embeds are on one page and have their own windows, connections and OpenGL contexts.
  const int second = host.CreateEmbed();
  ASSERT_NE(ShowLiveVideo(host, red, 1), "");
  const std::string conn = ShowLiveVideo(host, green, 2, second);
  ASSERT_NE(conn, "");
  EXPECT_TRUE(WaitForColour(host, 1, kRed));
  EXPECT_TRUE(WaitForColour(host, 2, kGreen, second));
  // The red video belongs to window 1 of the other embed. It must not appear in the window with
  // the same number here.
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(second), 1, kBlack));

  // The page doesn't notice that the OpenGL context was created again.
  host.SimulateContextLoss(second);
  EXPECT_TRUE(WaitForColour(host, 2, kGreen, second));
  // A video in a window that was empty until now needs new textures, so this checks more than the
  // return of the old picture.
  host.SendCommand("openvideo", {{"conn", conn}, {"channel", 1}, {"winindex", 3}}, second);
  EXPECT_TRUE(WaitForColour(host, 3, kBlue, second));

  // Creating a new context can fail for a while.
  contextCreationFails = true;
  host.SimulateContextLoss(second);
  // Leaves time for attempts that fail. The flag is reset right after this wait and before any
  // check, so that it can't disturb other tests.
  host.RunUntil([] { return false; }, std::chrono::milliseconds(100));
  contextCreationFails = false;
  // No command is sent after the failure, so the plug-in has to try again by itself.
  EXPECT_TRUE(WaitForColour(host, 3, kBlue, second));

  // The end of the first embed must close its own video at the camera. The second embed keeps its
  // context and its connection, and its picture stays.
  host.DestroyEmbed(0);
  EXPECT_TRUE(red.WaitForRequest("close channel"));
  EXPECT_TRUE(WaitForColour(host, 3, kBlue, second));
}

}  // namespace
