// Tests the page's commands, except those for video and recordings.
#include "plugin/commands.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>

#include "page.h"
#include "test_devices/uidl_device.h"

namespace {

using browser::Event;
using browser::Host;
using test_devices::BubbleCamera;
using test_support::Colour;

constexpr Colour kRed{255, 0, 0};

// This test must run first, because the search stays in the network in which it began.
//
// The second page requests a search while the search of the first one is running. An embed that is
// destroyed during the search receives nothing.
TEST(Device, IsReportedToEveryPageThatSearches) {
  // The device must be running before the first search starts, as the embeds below expect to find
  // this one.
  test_devices::UidlDevice device;
  device.MakeClientsSearchHere();
  Host host({.size = {64, 64}});
  const int secondEmbed = host.CreateEmbed();
  const int destroyedEmbed = host.CreateEmbed();
  for (const int embed : {0, destroyedEmbed}) host.SendCommand("SearchDevice", {}, embed);
  // The condition is never true, so the host simply runs for 200 ms. The first search is then well
  // under way when the second embed asks.
  host.RunUntil([] { return false; }, std::chrono::milliseconds(200));
  // If a request during a running search were dropped, or if the results went just to the embeds
  // that were there at its start, the loop below would wait in vain for this embed's event.
  host.SendCommand("SearchDevice", {}, secondEmbed);
  // The embed is destroyed after its request, not before, so that a requester is gone when the
  // result comes.
  host.DestroyEmbed(destroyedEmbed);
  for (const int embed : {0, secondEmbed}) {
    const Event event = host.WaitForEvent("OnSearchDevice", embed);
    EXPECT_EQ(event.values.Get("uid").AsString(), test_devices::UidlDevice::kUid);
    EXPECT_EQ(event.values.Get("DeviceName").AsString(), test_devices::UidlDevice::kName);
    // The port arrives as text, not as a number, so it is compared with the text of the device's
    // port.
    EXPECT_EQ(event.values.Get("port").AsString(), std::to_string(device.port()));
  }
}

// Joins the names of the five command groups. A new group has to be added here by hand. Otherwise
// AcceptAnyArguments doesn't send its commands.
std::vector<std::string> CommandNames() {
  std::vector<std::string> names;
  // The braced list compiles as long as the five functions return the same type, because the loop
  // needs one element type for it.
  for (const auto& group : {ConnectionCommands(), RecordingCommands(), ViewCommands(),
                            MediaCommands(), DeviceCommands()}) {
    for (const Command& command : group) names.push_back(command.name);
  }
  return names;
}

// Returns the arguments of all commands together, so that the result can be sent with any command.
// The numeric arguments have the value "number", and the others the value "text".
Arguments AllArguments(const pp::Var& number, const pp::Var& text, const std::string& conn) {
  // The handle is a separate parameter, so that a caller can combine a valid handle with senseless
  // numbers. Such commands aren't turned away merely because of an unknown connection.
  Arguments arguments{{"conn", conn}};
  // The commands don't agree on the spelling of the window argument. For example, "switchmode" is
  // sent with "winIndex" and "openvideo" with "winindex". Both keys are in the list and count as
  // different arguments.
  for (const char* key :
       {"angle",    "anitype",     "channel",   "count",   "ctx",      "currentwindows",
        "duration", "endtime",     "ex",        "ey",      "ez",       "index",
        "inertia",  "installmode", "isfisheye", "loop",    "mode",     "oldstreamid",
        "param1",   "param2",      "phandle",   "speed",   "srcindex", "starttime",
        "step",     "stream",      "streamid",  "texture", "type",     "usrdata",
        "winIndex", "winindex",    "x",         "y",       "z"}) {
    arguments[key] = number;
  }
  for (const char* key :
       {"connstr", "data", "filename", "logoPath", "pwd", "uid", "user", "verify"}) {
    arguments[key] = text;
  }
  return arguments;
}

// Sends 50 commands with nine sets of arguments, 450 messages in all, to one embed that shows live
// video. The results of the commands don't matter here. The test checks that the embed goes on
// drawing and can still be used afterwards.
TEST(Commands, AcceptAnyArguments) {
  const BubbleCamera camera({.channels = {MakeSolidVideo(kRed)}});
  Host host({.size = kFourWindows});
  const std::vector<std::string> names = CommandNames();
  // The number makes the test fail when a command is added or removed, so that nobody forgets to
  // check whether AllArguments knows the arguments of a new command.
  EXPECT_EQ(names.size(), 50u);
  const std::string conn = ShowLiveVideo(host, camera, 0);

  // No such directory is expected to exist, so a command that takes this text for a file name
  // can't open or create a file there.
  const std::string noFile = "/nowhere/at/all";
  // The sets are: no arguments, wrong types, -1 with an unknown handle, the limits of int, 64 and
  // -1 with the live handle, 1e300, and finally NaN with long texts and an empty handle. 1e300 and
  // NaN have no counterpart in int, and C++ doesn't define the result of converting them.
  for (const Arguments& arguments :
       {Arguments(), AllArguments("text", 7, "x"), AllArguments(-1, noFile, "12345"),
        AllArguments(std::numeric_limits<int>::min(), noFile, conn),
        AllArguments(std::numeric_limits<int>::max(), noFile, conn), AllArguments(64, noFile, conn),
        AllArguments(-1, noFile, conn), AllArguments(1e300, noFile, conn),
        AllArguments(std::nan(""), std::string(5000, 'a'), "")}) {
    for (const std::string& name : names) host.SendCommand(name, arguments);
    // A new picture after each set shows that the embed still draws. ASSERT ends the test at the
    // first set after which no picture comes, so the failure stays close to its cause.
    ASSERT_TRUE(host.WaitForPictures(1));
  }

  // Drops the lines that the 450 commands have written, so that the list below contains just the
  // errors of the next two messages.
  host.TakeConsoleLines();
  // This message is a bare text without the form of a command. The next one has the right form,
  // but its name begins with a capital letter, and names are case-sensitive.
  host.SendMessageToPlugin("connect");
  host.SendCommand("Connect");
  std::vector<std::string> errors;
  for (const browser::ConsoleLine& line : host.TakeConsoleLines()) {
    if (line.level == PP_LOGLEVEL_ERROR) errors.push_back(line.text);
  }
  // The order is that of the two messages. The spelling of the texts is part of the comparison, so
  // a change in the plug-in has to be repeated here.
  EXPECT_THAT(errors, testing::ElementsAre("Invalid argv!", "Invaild Command!"));

  // After all these commands, the page can still show video.
  host.SendCommand("splitscreen", {{"mode", 1}});
  // The commands above may have left any layout behind. Window 1 can be seen again because
  // "splitscreen" has just selected a layout that contains it.
  host.SendCommand("connectvideo", ConnectArguments(camera, {{"winindex", 1}}));
  EXPECT_TRUE(WaitForColour(host, 1, kRed));
}

TEST(Commands, AreWrittenToTheConsole) {
  Host host({.size = {64, 64}});
  // Removes what the plug-in wrote while the embed was created. The comparison at the end allows
  // no extra lines.
  host.TakeConsoleLines();
  // No camera is needed, because the lines are written when the commands arrive. Normally nothing
  // listens on port 1, so the connection comes to nothing.
  host.SendCommand("connect", {{"connstr", "127.0.0.1:1"}});
  // The handle is part of two expected lines. It is known from this event even though the
  // connection never succeeds.
  const std::string conn = host.WaitForEvent("OnBeforeConnect").values.Get("conn").AsString();
  // The channel, the stream and the window have different numbers, so that the expected line would
  // reveal two swapped arguments.
  host.SendCommand("openvideo", {{"conn", conn}, {"channel", 1}, {"stream", 2}, {"winindex", 3}});
  host.SendCommand("closevideo", {{"conn", conn}});
  host.SendCommand("disconnect", {{"conn", conn}});
  host.SendCommand("splitscreen", {{"mode", 4}});
  std::vector<std::string> lines;
  for (const browser::ConsoleLine& line : host.TakeConsoleLines()) {
    // Events are written to the console, too.
    if (!line.text.starts_with('{')) lines.push_back(line.text);
  }
  // Each command first writes its own name and then one or two lines about the function that it
  // calls. ElementsAre also checks the order and the number of lines.
  EXPECT_THAT(lines, testing::ElementsAre(
                         "connect", "GLES_V2_CreateConnector:" + conn, "GLES_V2_ConnectDevice.",
                         "openvideo", "GLES_V2_OpenVideo..",
                         "GLES_V2_OpenVideo channel:1, stream:2, index:3, conn:" + conn,
                         "closevideo", "GLES_V2_CloseVideo.", "disconnect",
                         "GLES_V2_DisconnectDevice.", "splitscreen", "GLES_V2_SetSplitMode:4"));
}

// --- The views of a window

struct Vector {
  double x, y, z;
};

// Returns a vector of the selected window. kind: 0 position, 1 scale, 2 rotation.
Vector GetViewVector(Host& host, int kind, int subView = 0) {
  // Old events are dropped first, because the answer is found by its place in the list. A caller
  // that still needs a pending event must take it before it calls this function.
  host.TakeEvents();
  host.SendCommand("getcurrentposition", {{"index", subView}});
  const std::vector<Event> events = host.TakeEvents();
  // The command is answered during the call with one event for each kind, in the order 0, 1, 2, so
  // the kind is also the index. With fewer events, at() throws and the test fails.
  const pp::VarDictionary& values = events.at(kind).values;
  EXPECT_EQ(values.Get("type").AsInt(), kind);
  return {values.Get("x").AsDouble(), values.Get("y").AsDouble(), values.Get("z").AsDouble()};
}

// These numbers serve two purposes. GetViewVector uses them as an index, and the commands take
// them as "anitype" or "type".
constexpr int kScale = 1;
constexpr int kRotation = 2;

// Presses and releases the left button in one place. There is no wait in between, so two calls in
// a row are quick enough for a double click.
void Click(Host& host, int x, int y) {
  for (const auto type : {PP_INPUTEVENT_TYPE_MOUSEDOWN, PP_INPUTEVENT_TYPE_MOUSEUP}) {
    host.SendInputEvent({type, PP_INPUTEVENT_MOUSEBUTTON_LEFT, {x, y}});
  }
}

TEST(Views, AreMovedByAnimations) {
  Host host({.size = kFourWindows});
  // Mode 5 has several sub-views, so the animations below can address sub-views 2 and 1 instead of
  // the first one.
  host.SendCommand("switchmode", {{"mode", 5}, {"winIndex", 0}, {"installmode", 0}});
  // The target 20.5 has a fraction, which would be lost if the angle passed through an integer.
  host.SendCommand(
      "startanimation",
      {{"ex", 10}, {"ey", 20.5}, {"ez", 30}, {"step", 5}, {"index", 2}, {"anitype", kRotation}});
  EXPECT_GT(host.WaitForEvent("OnGetAnmationHandle").values.Get("phandle").AsDouble(), 0);
  // The comparison is exact, so the animation must end on its target and not just near it. The
  // next line finds z at its target as well, which shows that the axes arrive together.
  EXPECT_TRUE(host.RunUntil([&] { return GetViewVector(host, kRotation, 2).y == 20.5; }));
  EXPECT_EQ(GetViewVector(host, kRotation, 2).z, 30);

  // A continuous animation runs until the page stops it with its handle and its window.
  host.SendCommand("startanimation",
                   {{"ez", 1}, {"loop", 1}, {"index", 1}, {"anitype", kRotation}});
  const pp::Var handle = host.WaitForEvent("OnGetAnmationHandle").values.Get("phandle");
  // Reads the angle and waits up to 300 ms for a different one. A view at rest therefore costs the
  // full 300 ms, while a moving one is noticed at once.
  const auto isRotating = [&] {
    const double before = GetViewVector(host, kRotation, 1).z;
    return host.RunUntil([&] { return GetViewVector(host, kRotation, 1).z != before; },
                         std::chrono::milliseconds(300));
  };
  EXPECT_TRUE(isRotating());
  // The animation runs in sub-view 1, but "srcindex" means the window. It runs in window 0, so
  // this command names the wrong window and must not stop it.
  host.SendCommand("stopanimation", {{"phandle", handle}, {"srcindex", 1}});
  EXPECT_TRUE(isRotating());
  host.SendCommand("stopanimation", {{"phandle", handle}, {"srcindex", 0}});
  EXPECT_FALSE(isRotating());

  // 1e39 is too large for a float and becomes infinity. The view must ignore such a position,
  // because the events that report it to the page wouldn't be valid JSON.
  for (const char* command : {"startanimation", "startpresetcurise"}) {
    // "startanimation" takes its target from "ex" and "anitype", and "startpresetcurise" from "x"
    // and "type". One set of arguments therefore serves both commands. Afterwards both the scale
    // and the position must have their initial values.
    host.SendCommand(command, {{"ex", 1e39}, {"x", 1e39}, {"step", 1}, {"anitype", kScale}});
  }
  // Gives an animation that was started by mistake the time to change the view before it is
  // checked.
  host.RunUntil([] { return false; }, std::chrono::milliseconds(50));
  EXPECT_EQ(GetViewVector(host, kScale).x, 1);
  EXPECT_EQ(GetViewVector(host, 0).x, 0);
}

// A click on the overview moves the selected sub-view, which stays selected.
TEST(Views, SelectedSubViewIsTheMarkedOne) {
  Host host({.size = kFourWindows});
  // Index -1 asks for the selected sub-view, and the answer names it in "winIndex". Earlier events
  // can stay in the list, because the last one belongs to this answer.
  const auto getSelectedSubView = [&] {
    host.SendCommand("getcurrentposition", {{"index", -1}});
    return host.TakeEvents().back().values.Get("winIndex").AsInt();
  };
  host.SendCommand("switchmode", {{"mode", 8}});
  // This click lands in sub-view 2 and selects it. The second click hits the overview, so the
  // selection must still be 2 after it.
  Click(host, 40, 150);
  EXPECT_EQ(getSelectedSubView(), 2);
  Click(host, 100, 40);
  EXPECT_EQ(getSelectedSubView(), 2);

  // Here, too, -1 stands for the selected sub-view. The rotation is then read from sub-view 2 by
  // its number, which shows that the command reached the marked one.
  host.SendCommand("startpresetcurise", {{"index", -1}, {"type", kRotation}, {"x", 12}});
  EXPECT_TRUE(host.RunUntil([&] { return GetViewVector(host, kRotation, 2).x == 12; }));
  // A new mode begins with sub-view 0 selected. A selection kept from mode 8 could point to a
  // sub-view that mode 1 doesn't have.
  host.SendCommand("switchmode", {{"mode", 1}});
  EXPECT_EQ(getSelectedSubView(), 0);
}

// "rotatingAxes" lists the sub-views that a cruise rotates, and their axes.
TEST(Views, CruiseMovesTheRightSubViewsAndAxes) {
  // An entry such as "0z 1z " means that sub-views 0 and 1 rotate about z, and nothing else moves.
  // The space after each entry is part of the text, because findRotatingAxes writes it. An empty
  // text means that the mode has no cruise.
  const struct {
    int mode, installMode;
    std::string rotatingAxes;
  } kCruises[] = {
      {0, 0, ""},
      {1, 0, "0z "},
      {1, 1, "0y "},
      {1, 2, "0y "},
      {3, 0, ""},
      {5, 0, "0z 1z 2z 3z "},
      {5, 1, "0y 1y 2y 3y "},
      {6, 0, ""},
      {7, 0, "0z 1z "},
      {7, 1, "0y 1y "},
      {8, 0, "0z 1z 2z 3z 4z "},
      {9, 0, ""},
  };
  // One embed serves all cases, so each case starts from what the previous one left. That is why a
  // case sets its mode first and stops its cruise at the end.
  Host host({.size = kFourWindows});
  for (const auto& cruise : kCruises) {
    host.SendCommand("switchmode",
                     {{"mode", cruise.mode}, {"winIndex", 0}, {"installmode", cruise.installMode}});
    // The angles are read after "switchmode", which sets them itself. Otherwise the change of mode
    // would look like a rotation.
    std::vector<Vector> start;
    // Sub-view 5 doesn't occur in the table. It is read all the same, so that a cruise that moves
    // too many sub-views is noticed.
    for (int i = 0; i < 6; ++i) start.push_back(GetViewVector(host, kRotation, i));
    // Writes the differences from the start in the form of the table. The sub-views are read one
    // after the other while the cruise goes on, so the text can be incomplete at first.
    const auto findRotatingAxes = [&] {
      std::string names;
      for (int i = 0; i < 6; ++i) {
        const Vector now = GetViewVector(host, kRotation, i);
        std::string axes;
        if (now.x != start[i].x) axes += 'x';
        if (now.y != start[i].y) axes += 'y';
        if (now.z != start[i].z) axes += 'z';
        if (!axes.empty()) names += std::to_string(i) + axes + ' ';
      }
      return names;
    };
    host.SendCommand("startcurise", {{"speed", 20}});
    // Where nothing may rotate, the condition is never true and the wait lasts 50 ms. In the other
    // cases it ends as soon as the text matches, after 10 s at the latest.
    host.RunUntil(
        [&] { return !cruise.rotatingAxes.empty() && findRotatingAxes() == cruise.rotatingAxes; },
        std::chrono::milliseconds(cruise.rotatingAxes.empty() ? 50 : 10000));
    EXPECT_EQ(findRotatingAxes(), cruise.rotatingAxes)
        << cruise.mode << ", installed " << cruise.installMode;
    // Without this command, the cruise could still turn the views of the next case while its start
    // angles are read.
    host.SendCommand("stopcurise");
  }
}

// The tilt of the sub-views depends on the view angle, so that they reach the edge of the picture.
TEST(Views, ViewAngleSuitsTheMountOfTheCamera) {
  const struct {
    int mode, installMode, tilt;
  } kMounts[] = {{5, 0, 45}, {5, 1, 60}, {5, 2, 60}, {9, 0, 60}, {9, 1, 60}, {9, 2, 30}};
  Host host({.size = kFourWindows});
  for (const auto& [mode, installMode, tilt] : kMounts) {
    host.SendCommand("switchmode", {{"mode", mode}, {"installmode", installMode}});
    // The x axis is the tilt. It is read directly after the command, so "switchmode" must set it
    // at once and not through an animation.
    EXPECT_EQ(GetViewVector(host, kRotation).x, tilt) << mode << ", installed " << installMode;
  }
}

TEST(Views, NewCruiseReplacesThePreviousOne) {
  Host host({.size = kFourWindows});
  for (const int installMode : {0, 2}) {
    host.SendCommand("switchmode", {{"mode", 1}, {"installmode", installMode}});
    // A cruise changes z when the camera is on the ceiling (0) and y with mount 2. The other angle
    // stays as it is, so the sum follows the cruise in both cases.
    const auto getAngleSum = [&] {
      const Vector rotation = GetViewVector(host, kRotation);
      return rotation.y + rotation.z;
    };
    const double start = getAngleSum();
    host.SendCommand("startcurise", {{"speed", 20}});
    EXPECT_TRUE(host.RunUntil([&] { return getAngleSum() > start; }));
    host.SendCommand("startcurise", {{"speed", -20}});
    // The sum must fall below the start, not just below its highest value. If the first cruise
    // went on, 20 and -20 would cancel each other out and the sum would never get there.
    EXPECT_TRUE(host.RunUntil([&] { return getAngleSum() < start; })) << installMode;
    host.SendCommand("startpresetcurise", {{"type", kRotation}, {"x", 12}});
    EXPECT_TRUE(host.RunUntil([&] { return GetViewVector(host, kRotation).x == 12; }))
        << installMode;
  }
}

// A cruise moves the view of a wall camera to the left and to the right. The tilt stays the same.
TEST(Views, CruiseOfAWallCameraSwings) {
  Host host({.size = kFourWindows});
  // Selects window 3. The next commands then address it with -1, and GetViewVector reads the
  // selected window, too.
  Click(host, 300, 300);
  EXPECT_EQ(host.WaitForEvent("OnSelectWin").text, R"({"cmd":"OnSelectWin","index":3})");
  host.SendCommand("switchmode", {{"mode", 1}, {"winIndex", -1}, {"installmode", 1}});
  // The tilt is moved away from its initial value first. A cruise that reset or changed it would
  // then fail the comparison with 12 below.
  host.SendCommand("startpresetcurise",
                   {{"winIndex", -1}, {"index", -1}, {"type", kRotation}, {"x", 12}});
  EXPECT_TRUE(host.RunUntil([&] { return GetViewVector(host, kRotation).x == 12; }));
  host.SendCommand("startcurise", {{"speed", 1}});
  EXPECT_TRUE(host.RunUntil([&] { return GetViewVector(host, kRotation).y > 0.1; }));
  EXPECT_EQ(GetViewVector(host, kRotation).x, 12);
  host.SendCommand("stopcurise");
  // The angle is read after the stop and again 100 ms later. The two values must be identical, so
  // the view may not coast to a halt.
  const double stopped = GetViewVector(host, kRotation).y;
  host.RunUntil([] { return false; }, std::chrono::milliseconds(100));
  EXPECT_EQ(GetViewVector(host, kRotation).y, stopped);
}

// The camera always sends the same picture, so only commands change what the window shows.
TEST(Views, ChangeWithThePagesCommands) {
  // Ignores the number and the time of the frame, so each frame of the clip gets the same content.
  // With a moving picture, the comparisons below would prove nothing.
  const auto paint = [](test_support::Picture& picture, int, int64_t) {
    PaintTestPicture(picture, 0, 0);
  };
  const auto stillClip = test_devices::MakeClip(paint, WindowVideoOptions());
  const BubbleCamera camera({.channels = {{stillClip}}});
  Host host({.size = kFourWindows});
  ASSERT_NE(ShowLiveVideo(host, camera, 0), "");
  // Skips two pictures, which may have been drawn before the last command took effect, and cuts
  // window 0 out of the next one.
  const auto getNewWindowPicture = [&] {
    host.WaitForPictures(2);
    return GetWindowPicture(host.WaitForNextPicture(), 0);
  };
  host.SendCommand("switchmode", {{"mode", 1}});
  const test_support::Picture before = getNewWindowPicture();
  host.SendCommand("enablegrid");
  // The video is compressed, so two pictures of the same scene may differ slightly. A mean
  // difference below 0.5 counts as equal, and one above 1 as a visible change.
  EXPECT_GT(MeanColourDifference(getNewWindowPicture(), before), 1);
  host.SendCommand("disablegrid");
  EXPECT_LT(MeanColourDifference(getNewWindowPicture(), before), 0.5);
  // A missing angle counts as 0 degrees. The plug-in must ignore this angle, because nothing would
  // be visible.
  host.SendCommand("updateviewangle", {{"index", 0}});
  EXPECT_LT(MeanColourDifference(getNewWindowPicture(), before), 0.5);
  host.SendCommand("updateviewangle", {{"index", 0}, {"angle", 30}});
  EXPECT_GT(MeanColourDifference(getNewWindowPicture(), before), 1);

  // A camera on the ceiling rotates about the axis of its lens. A camera on a wall swings from side
  // to side.
  for (const int mode : {0, 2}) {
    host.SendCommand("setinstallmode", {{"index", 0}, {"mode", mode}});
    host.SendCommand("startcurise", {{"speed", 20}});
    // The cruise is already running, so any later angle about the right axis will do. Mount 0 must
    // change z and mount 2 must change y, as in the table of CruiseMovesTheRightSubViewsAndAxes.
    const Vector start = GetViewVector(host, kRotation);
    EXPECT_TRUE(host.RunUntil([&] {
      const Vector now = GetViewVector(host, kRotation);
      return mode == 0 ? now.z != start.z : now.y != start.y;
    })) << mode;
    host.SendCommand("stopcurise");
  }
}

TEST(Views, WithoutVideoShowThePagesLogo) {
  // The process number keeps test processes that run side by side from sharing the file. If the
  // path were used as a format or as a pattern for numbered files, "%3d" would be replaced and the
  // logo wouldn't be found.
  const std::string path = testing::TempDir() + std::to_string(getpid()) + "_%3d.png";
  browser::Picture logo{4, 4, {}};
  // The logo has 4 x 4 pixels with four bytes each, so 64 bytes are needed. They all have the same
  // colour, which doesn't change when the logo is enlarged.
  for (int i = 0; i < 16; ++i) logo.rgba.insert(logo.rgba.end(), {255, 0, 0, 255});
  ASSERT_TRUE(logo.SavePng(path));
  Host host({.size = kFourWindows});
  host.SendCommand("postLogoPath", {{"logoPath", path}});
  // No camera is connected, so a red window can only come from the logo.
  EXPECT_TRUE(WaitForColour(host, 3, kRed));
  std::filesystem::remove(path);
}

// --- Mouse and wheel

TEST(Mouse, DoubleClickNeedsTwoQuickClicksInOnePlace) {
  Host host({.size = kFourWindows});
  // The plug-in remembers the last click from one call to the next, so the calls below depend on
  // their order.
  const auto countDoubleClicks = [&](const std::vector<pp::Point>& clicks) {
    host.TakeEvents();
    for (const pp::Point& position : clicks) Click(host, position.x(), position.y());
    int count = 0;
    for (const Event& event : host.TakeEvents()) {
      // Adds 1 for each matching text. This event ends with a line feed, which has to be part of
      // the comparison. Window 1 is expected, because the clicks are in the upper right window.
      count += event.text == "{\"cmd\":\"OnMouseDBClick\", \"m_Max\":0, \"winIndex\":1}\n";
    }
    return count;
  };
  // The clicks are 9 pixels apart in both directions, which is still the same place. In the fourth
  // call, neighbouring clicks are 10 pixels apart, which is too far.
  EXPECT_EQ(countDoubleClicks({{300, 100}, {309, 91}}), 1);
  EXPECT_EQ(countDoubleClicks({{309, 91}}), 0);
  // A double click uses up both of its clicks. The first click here completes a pair with the one
  // from the previous call, the second begins a new pair and the third completes it, which makes
  // 2.
  EXPECT_EQ(countDoubleClicks({{309, 91}, {309, 91}, {309, 91}}), 2);
  EXPECT_EQ(countDoubleClicks({{400, 100}, {410, 100}, {410, 110}}), 0);
  // The next click is in the same place as the last one, but it comes after more than 500 ms and
  // begins a new pair.
  host.RunUntil([] { return false; }, std::chrono::milliseconds(501));
  EXPECT_EQ(countDoubleClicks({{410, 110}}), 0);
}

TEST(Mouse, WheelZoomsByCompleteSteps) {
  Host host({.size = kFourWindows});
  // The wheel events below carry no position. This movement puts the pointer into window 0, whose
  // scale is read.
  host.SendInputEvent({PP_INPUTEVENT_TYPE_MOUSEMOVE, PP_INPUTEVENT_MOUSEBUTTON_NONE, {10, 10}});
  const auto turnWheel = [&](float delta) {
    host.SendInputEvent(pp::InputEvent(pp::FloatPoint(0, delta)));
    return GetViewVector(host, kScale).x;
  };
  // Half steps are added up. 0 and the first 0.5 change nothing, and the second 0.5 completes a
  // step. On the way back, the first -0.5 changes nothing and the second restores the scale of
  // exactly 1.
  EXPECT_EQ(turnWheel(0), 1);
  EXPECT_EQ(turnWheel(0.5), 1);
  const double zoomed = turnWheel(0.5);
  EXPECT_GT(zoomed, 1);
  EXPECT_EQ(turnWheel(-0.5), zoomed);
  EXPECT_EQ(turnWheel(-0.5), 1);
}

TEST(Mouse, WheelEnlargesTheMiddleOfADraggedPicture) {
  const auto paint = [](test_support::Picture& picture, int, int64_t) {
    // The middle of the red square is at (60, 60), away from the middle of the window. It takes
    // the drags below to bring it there.
    picture.Fill(56, 56, 8, 8, kRed);
  };
  const BubbleCamera camera(
      {.channels = {{test_devices::MakeClip(paint, WindowVideoOptions(), std::nullopt)}}});
  Host host({.size = kFourWindows});
  ASSERT_NE(ShowLiveVideo(host, camera, 0), "");
  const auto turnWheel = [&](int steps) {
    host.SendInputEvent(pp::InputEvent(pp::FloatPoint(0, steps)));
  };
  const auto sendMouseEvent = [&](PP_InputEvent_Type type, int x, int y) {
    host.SendInputEvent({type, PP_INPUTEVENT_MOUSEBUTTON_LEFT, {x, y}});
  };
  sendMouseEvent(PP_INPUTEVENT_TYPE_MOUSEMOVE, 100, 100);
  for (int i = 0; i < 10; ++i) turnWheel(1);  // enlarges the picture to twice its size
  // The six drags move the picture by 6 * 20 = 120 and 6 * 10 = 60 pixels. At twice the size, that
  // is 60 and 30 pixels of the video, which brings the square from (60, 60) to the window's middle
  // at (120, 90).
  for (int i = 0; i < 6; ++i) {  // such short drags don't continue after the button is released
    sendMouseEvent(PP_INPUTEVENT_TYPE_MOUSEDOWN, 100, 100);
    sendMouseEvent(PP_INPUTEVENT_TYPE_MOUSEMOVE, 120, 110);
    sendMouseEvent(PP_INPUTEVENT_TYPE_MOUSEUP, 120, 110);
  }
  EXPECT_TRUE(WaitForColour(host, 0, kRed));
  // The pointer now rests at (120, 110), below the middle. If the picture grew around the pointer,
  // the red square would drift away. Each picture is checked, so that a short jump is noticed,
  // too.
  for (int i = 0; i < 70; ++i) {
    turnWheel(1);
    ASSERT_TRUE(ShowsColour(host.WaitForNextPicture(), 0, kRed)) << i;
  }
  // The 70 steps would go beyond this value, so 8 is the limit at which the enlargement ends.
  EXPECT_EQ(GetViewVector(host, kScale).x, 8);
}

// --- Functions for scripts that control the plug-in without a page

TEST(Exports, CallFunctionsThatHaveNoPageCommand) {
  const BubbleCamera camera({.channels = {MakeSolidVideo(kRed)}});
  Host host({.size = kFourWindows});
  ASSERT_NE(ShowLiveVideo(host, camera, 4), "");
  // Window 4 isn't part of the first page of four windows. On page 1 it takes the place of window
  // 0, where the next line looks for it.
  EXPECT_TRUE(host.CallFunction("GLES_V2_SetPage", {1, true}));
  EXPECT_TRUE(WaitForColour(host, 0, kRed));

  // The last three arguments are the angles about x, y and z.
  EXPECT_TRUE(host.CallFunction("GLES_V2_TransformObject", {kRotation, 0, 0, 0, 1.5, 2, 3}));
  const Vector rotation = GetViewVector(host, kRotation);
  EXPECT_EQ(rotation.x, 1.5);
  EXPECT_EQ(rotation.z, 3);
  // A function that exists returns a result even when its arguments make no sense. An unknown
  // name, as at the end of this test, returns none.
  EXPECT_TRUE(host.CallFunction("GLES_V2_TransformObject", {"text"}));

  EXPECT_TRUE(host.CallFunction("GLES_V2_FM_EnabledCircle", {1, 0}));
  EXPECT_TRUE(host.CallFunction("GLES_V2_FM_SetCircleOptions", {0, 0, 0.25, 0.5, 0.75}));
  // These fractions have an exact binary form, so they come back unchanged even if they are stored
  // as float.
  EXPECT_THAT(host.CallFunction("GLES_V2_FM_GetCircleOptions", {0, 0}),
              testing::Optional(testing::ElementsAre(0.25, 0.5, 0.75)));
  // The table is passed as a dictionary whose keys are the positions of its values.
  const pp::VarDictionary table({{"0", 0}, {"1", 0}, {"2", 90}, {"3", 1}});
  EXPECT_TRUE(host.CallFunction("GLES_V2_SetDistortionParameter", {table, 0, 1}));
  EXPECT_FALSE(host.CallFunction("GLES_V2_Nothing", {}));
}

// --- The device's requests

TEST(Device, ReceivesTheCommandsAndDataOfThePage) {
  const BubbleCamera camera({.dataAnswer = R"({"volume":5})"});
  Host host({.size = kFourWindows});
  const std::string conn = ShowLiveVideo(host, camera, 0);
  host.SendCommand("ptzctrl", {{"conn", conn}, {"type", 3}, {"param1", 5}});
  // The command names no channel, so the camera must be asked for channel 0.
  EXPECT_TRUE(camera.WaitForRequest("ptz channel=0"));
  host.SendCommand("senddata", {{"conn", conn}, {"data", R"({"get":"volume"})"}});
  // The camera's answer is JSON, and it is part of the event as an object, not as a text. It can
  // therefore be read like any other dictionary.
  EXPECT_EQ(
      pp::VarDictionary(host.WaitForEvent("OnVconData").values.Get("buf")).Get("volume").AsInt(),
      5);
}

}  // namespace
