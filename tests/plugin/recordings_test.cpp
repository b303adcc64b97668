// Tests recordings on the device and files on this machine, by checking their content.
#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <random>

#include "page.h"
#include "views/image_file.h"

namespace {

using browser::Event;
using browser::Host;
using test_devices::BubbleCamera;
using test_support::Picture;

// Times are whole seconds. Even the latest one used here, kStart + 600, fits in an int.
constexpr int kStart = 1'500'000'000;

// The path of a file that is deleted after the test.
class File {
 public:
  // The process ID keeps test processes that run at the same time from sharing a file. Within a
  // process, tests can reuse a name because the destructor deletes the file.
  explicit File(const std::string& name)
      : path_(testing::TempDir() + std::to_string(getpid()) + name) {}
  ~File() { std::filesystem::remove(path_); }

  const std::string& path() const { return path_; }
  bool Exists() const { return std::filesystem::exists(path_); }

  // Returns the codecs and frame counts of a complete recording, such as "h264,50\naac,45\n".
  // Returns "" if the recording isn't complete yet.
  std::string ListStreams() const {
    // The quotes around the path are needed for names with a space, such as "codec 2.mov".
    const std::string command =
        "ffprobe -v quiet -count_frames -show_entries stream=codec_name,nb_read_frames "
        "-of csv=p=0 '" +
        path_ + "'";
    // pclose as the deleter closes the pipe and waits for the command to end.
    const std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command.c_str(), "r"), pclose);
    char text[200] = "";
    // One byte is kept for the terminator, so longer output is cut after 199 characters. If the
    // command prints nothing, the result is "".
    text[fread(text, 1, sizeof(text) - 1, output.get())] = '\0';
    return text;
  }

 private:
  const std::string path_;
};

// Paints noise, which results in large frames. A recording then soon reaches 50,000 bytes. Smaller
// recordings are deleted when they are stopped.
void PaintNoise(Picture& picture, int frame, int64_t) {
  // The seed makes the noise differ between frames but repeat in every run. The generator replaces
  // seed 0 with 1, so frames 0 and 1 would be equal without the addition.
  std::minstd_rand random(frame + 1);
  for (uint8_t& value : picture.rgba) value = random() >> 8;
}

int GetNumber(const Event& event, const char* key) {
  return event.values.Get(key).AsInt();
}

// Finds two recordings, then plays, pauses, continues and stops the first one over the connection
// that the search opened. The last step connects and plays with a single command.
TEST(Recordings, AreFoundAndPlayed) {
  const auto clip = test_devices::MakeClip(test_support::PaintTestPicture, WindowVideoOptions());
  // The window shows what the codec makes of the painted pictures, so an exact comparison needs
  // the decoded clip.
  const std::vector<Picture> decoded = test_support::DecodeVideo(clip->frames);
  const BubbleCamera camera(
      {.channels = {{clip}},
       .recordings = {{.type = 1, .start = kStart, .end = kStart + 60},
                      {.type = 2, .start = kStart + 90, .end = kStart + 95}}});
  Host host({.size = kFourWindows});
  host.SendCommand(
      "connectandsearchrecord",
      ConnectArguments(camera, {{"ctx", 1}, {"starttime", kStart}, {"endtime", kStart + 100}}));
  std::vector<std::vector<int>> found;
  std::string conn;
  // Results arrive one per event. The loop ends at the event that has "theend" set, and also after
  // ten results or without a connection, so that a failure can't keep it running.
  do {
    const Event event = host.WaitForEvent("OnSearchRecData");
    conn = event.values.Get("conn").AsString();
    found.push_back({GetNumber(event, "starttime"), GetNumber(event, "endtime"),
                     GetNumber(event, "type"), GetNumber(event, "theend")});
  } while (found.back()[3] == 0 && found.size() < 10 && !conn.empty());
  // The last entry is the end mark, which carries no recording: its times and type are 0.
  EXPECT_EQ(found,
            (std::vector<std::vector<int>>{
                {kStart, kStart + 60, 1, 0}, {kStart + 90, kStart + 95, 2, 0}, {0, 0, 0, 1}}));

  host.SendCommand(
      "startplayback",
      {{"conn", conn}, {"starttime", kStart}, {"endtime", kStart + 60}, {"winIndex", 2}});
  // The first frame reports the window of the playback in "usrdata".
  EXPECT_EQ(GetNumber(host.WaitForEvent("OnFirstFrame"), "usrdata"), 2);
  EXPECT_EQ(GetNumber(host.WaitForEvent("OnPlaybackUpdateTime"), "time"), kStart);
  // Each call waits for another picture of the page, so repeated calls follow the playback. The
  // result is -1 while window 2 shows anything but an exact picture of the clip.
  const auto findShownPicture = [&] {
    return FindShownPicture(host.WaitForNextPicture(), 2, decoded);
  };
  EXPECT_TRUE(host.RunUntil([&] { return findShownPicture() > 2; }));

  host.SendCommand("pauseplayback", {{"conn", conn}});
  // The condition is never true, so this lets the host run for the full 200 ms.
  const auto wait = [&] { host.RunUntil([] { return false; }, std::chrono::milliseconds(200)); };
  // Pictures that were already on their way when the pause was requested may still appear. This
  // wait lets them pass before the paused picture is read.
  wait();
  const int pausedPicture = findShownPicture();
  EXPECT_GT(pausedPicture, 2);
  wait();
  EXPECT_EQ(findShownPicture(), pausedPicture);
  host.SendCommand("continueplayback", {{"conn", conn}});
  EXPECT_TRUE(host.RunUntil([&] { return findShownPicture() > pausedPicture; }));

  // The playback stays in its window when the page names a window that can't be opened.
  host.SendCommand("openvideo", {{"conn", conn}, {"winindex", 9}});
  host.SendCommand("startplayback", {{"conn", conn}, {"winIndex", 64}});
  host.SendCommand("stopplayback", {{"conn", conn}});
  // A window without a picture has the default colour. Window 2 is where the playback was started,
  // so it is the one that must be empty now.
  EXPECT_TRUE(ShowsColour(host.WaitForNextPicture(), 2, {}));
  EXPECT_TRUE(camera.WaitForRequest("stop replay"));

  // Without "winIndex" the playback goes to window 0.
  host.SendCommand("connectandplayback",
                   ConnectArguments(camera, {{"starttime", kStart}, {"endtime", kStart + 60}}));
  EXPECT_EQ(GetNumber(host.WaitForEvent("OnFirstFrame"), "usrdata"), 0);
}

// The user drags the page's slider through a recording.
TEST(Recordings, LastPictureStaysDuringASeek) {
  constexpr test_support::Colour kRed{255, 0, 0};
  const BubbleCamera camera(
      {.channels = {MakeSolidVideo(kRed)}, .recordings = {{.start = kStart, .end = kStart + 600}}});
  Host host({.size = kFourWindows});
  const std::string conn = ShowLiveVideo(host, camera, 0);
  // Starts the playback again on the same connection, from a later or earlier second up to the
  // same end. No window is named, so it uses window 0, where the live video is.
  const auto seek = [&](int second, int channel = 0) {
    host.SendCommand("startplayback", {{"conn", conn},
                                       {"channel", channel},
                                       {"starttime", kStart + second},
                                       {"endtime", kStart + 600}});
  };
  // The command is answered with two events of the same name, and the second has the enlargement
  // in "x". Older events are dropped first, since a leftover one would shift the count.
  const auto getEnlargement = [&] {
    host.TakeEvents();
    host.SendCommand("getcurrentposition");
    host.WaitForEvent("OnGetCurrentPosition");  // skips the event with the position
    return host.WaitForEvent("OnGetCurrentPosition").values.Get("x").AsDouble();
  };
  // The pointer must be in window 0, which covers 240 by 180 pixels, before the next event
  // enlarges the picture there.
  host.SendInputEvent({PP_INPUTEVENT_TYPE_MOUSEMOVE, PP_INPUTEVENT_MOUSEBUTTON_NONE, {100, 100}});
  host.SendInputEvent(pp::InputEvent(pp::FloatPoint(0, 1)));
  seek(0);
  EXPECT_EQ(getEnlargement(), 1) << "the enlargement of the live video isn't reset";
  EXPECT_TRUE(WaitForColour(host, 0, kRed));

  // The change from live video to playback has reset the enlargement, so the playback is enlarged
  // anew. The seeks that follow must keep this value.
  host.SendInputEvent(pp::InputEvent(pp::FloatPoint(0, 1)));
  const double enlarged = getEnlargement();
  EXPECT_GT(enlarged, 1);
  for (int second = 1; second < 60; ++second) {
    seek(second);
    // Looks at two pictures after each seek, so that a window that is emptied between the old and
    // the new playback is noticed.
    for (int i = 0; i < 2; ++i)
      ASSERT_TRUE(ShowsColour(host.WaitForNextPicture(), 0, kRed)) << second;
  }
  EXPECT_EQ(getEnlargement(), enlarged);

  host.SendCommand("startdownloadplayback", {{"conn", conn}, {"channel", 1}});
  seek(0, 1);
  // The camera has video for channel 0 only. The red picture may stay during seeks within a
  // channel, but it must not be left standing for a different one.
  EXPECT_TRUE(WaitForColour(host, 0, {})) << "another camera of the recorder, without recordings";
  EXPECT_EQ(getEnlargement(), 1);
}

// While the user drags the slider, the page seeks faster than the cameras can follow.
TEST(Recordings, PicturesFollowTheSlider) {
  constexpr int kSeeks = 60;
  const test_devices::CameraOptions options{.recordings = {{.start = kStart, .end = kStart + 600}},
                                            .replaySpeed = 0};
  const BubbleCamera bubble(options);
  const test_devices::SoupCamera soup(options);
  Host host({.size = kFourWindows});
  // The list's type is written out because the two addresses have different types, from which no
  // common one can be deduced.
  for (const test_devices::SimulatedCamera* camera :
       std::initializer_list<const test_devices::SimulatedCamera*>{&bubble, &soup}) {
    const std::string conn = ShowLiveVideo(host, *camera, 0);
    // Drops the events of the live video, so that the count below covers the seeks alone.
    host.TakeEvents();
    for (int second = 1; second <= kSeeks; ++second) {
      host.SendCommand("startplayback",
                       {{"conn", conn}, {"starttime", kStart + second}, {"endtime", kStart + 600}});
      // With 16 ms between them, the 60 seeks take about a second.
      host.RunUntil([] { return false; }, std::chrono::milliseconds(16));
    }
    // Not every seek has to lead to a picture, but some must while the slider is still moving.
    // Taking the events also removes the positions reported so far.
    EXPECT_GT(std::ranges::count(host.TakeEvents(), "OnFirstFrame", &Event::Name), 3);
    int time = 0;
    // Playback must still arrive at the last seek's position, kStart + 60. An event with empty
    // text means that none came in time, and the assertion then ends the loop.
    while (time < kStart + kSeeks) {
      const Event event = host.WaitForEvent("OnPlaybackUpdateTime");
      ASSERT_NE(event.text, "") << "the last position isn't shown";
      time = GetNumber(event, "time");
    }
  }
}

TEST(Recordings, DownloadIsSavedToAFile) {
  const BubbleCamera camera(
      {.recordings = {{.start = kStart, .end = kStart + 20}}, .replaySpeed = 0});
  const File recording("download.mov");
  Host host({.size = kFourWindows});
  host.SendCommand("connect", ConnectArguments(camera));
  const std::string conn = host.WaitForEvent("OnConnected").values.Get("conn").AsString();
  // Recording starts before the download, so that the file gets the download from its first frame.
  host.SendCommand("startrecord", {{"conn", conn}, {"filename", recording.path()}});
  host.SendCommand("startdownloadplayback",
                   {{"conn", conn}, {"starttime", kStart}, {"endtime", kStart + 20}});
  constexpr int kDownloadComplete = 29401;
  int seconds = 0;
  // The event reports either the time reached or the number for completion. The two can't be
  // confused, because every time is at least kStart.
  for (int progress = kStart; progress != kDownloadComplete;) {
    progress = GetNumber(host.WaitForEvent("OnDownLoadProgressUpdate"), "progressnum");
    // Progress must not go back: after kStart + 5, a report of kStart + 4 fails.
    ASSERT_TRUE(progress == kDownloadComplete || progress >= kStart + seconds) << progress;
    if (progress != kDownloadComplete) seconds = progress - kStart;
  }
  // The download covers the seconds 0 to 19, as the end time itself isn't included.
  EXPECT_EQ(seconds, 19);
  host.SendCommand("stoprecord", {{"conn", conn}});
  // The file is completed some time after the command, so it is examined until the streams can be
  // listed. 20 seconds with 25 frames each make 500 frames. The number of audio frames is left
  // open.
  EXPECT_TRUE(host.RunUntil([&] { return recording.ListStreams().starts_with("h264,500\naac,"); }))
      << recording.ListStreams();
}

TEST(Recordings, LiveVideoIsRecordedAndCaptured) {
  const auto clip = test_devices::MakeClip(test_support::PaintTestPicture, WindowVideoOptions());
  // Stream 0 is noise for a recording that grows quickly. Stream 1 is the test clip, for the short
  // recording and the snapshot.
  const BubbleCamera camera(
      {.channels = {{test_devices::MakeClip(PaintNoise, WindowVideoOptions()), clip}}});
  Host host({.size = kFourWindows});
  const std::string conn = ShowLiveVideo(host, camera, 0);

  const File recording("live.avi");
  host.SendCommand("startrecord", {{"conn", conn}, {"filename", recording.path()}});
  EXPECT_TRUE(host.RunUntil(
      [&] { return recording.Exists() && std::filesystem::file_size(recording.path()) > 50'000; }));
  host.SendCommand("stoprecord", {{"conn", conn}});
  // The .avi file has its sound as mp3, whereas the .mov file of the download test has aac.
  EXPECT_TRUE(host.RunUntil([&] {
    return recording.ListStreams().find("mp3,") != std::string::npos;
  })) << recording.ListStreams();

  host.SendCommand("changestreammode", {{"conn", conn}, {"streamid", 1}});
  // Waits until the new stream is shown, so that the next recording doesn't begin with the large
  // frames of the noise.
  ASSERT_NE(host.WaitForEvent("OnFirstFrame").text, "");
  const File shortRecording("glimpse.mov");
  host.SendCommand("startrecord", {{"conn", conn}, {"filename", shortRecording.path()}});
  // Stops as soon as the file exists, while it is still too small to be kept. The plug-in then
  // reports 29402 and the file is gone.
  EXPECT_TRUE(host.RunUntil([&] { return shortRecording.Exists(); }));
  host.SendCommand("stoprecord", {{"conn", conn}});
  EXPECT_EQ(GetNumber(host.WaitForEvent("OnDownLoadProgressUpdate"), "progressnum"), 29402);
  EXPECT_FALSE(shortRecording.Exists());

  const File snapshot("picture.png");
  host.SendCommand("capturepicture", {{"conn", conn}, {"filename", snapshot.path()}});
  EXPECT_EQ(GetNumber(host.WaitForEvent("OnDownLoadProgressUpdate"), "progressnum"), 99999);
  std::optional<ImageFile> image;
  // The file can exist before it is completely written, so loading is tried again until it gives
  // an image.
  ASSERT_TRUE(host.RunUntil([&] {
    if (snapshot.Exists()) image = LoadImageFile(snapshot.path());
    return image.has_value();
  }));
  // It isn't known which frame was on show, so any frame of the clip will do, but its pixels must
  // match exactly.
  EXPECT_TRUE(
      std::ranges::count(test_support::DecodeVideo(clip->frames), image->rgba, &Picture::rgba) > 0);
}

// The page shows four of nine windows. The recorded camera restarts and is connected again in a
// hidden window.
TEST(Recordings, ContinueAfterAReconnectInAHiddenWindow) {
  // The first two are values of "mode". Windows count from 0, so the sixth has index 5 and is
  // hidden when only windows 0 to 3 are shown.
  constexpr int kFourWindowLayout = 1, kNineWindowLayout = 4, kSixthWindow = 5;
  BubbleCamera camera({.channels = {{test_devices::MakeClip(PaintNoise, WindowVideoOptions())}}});
  Host host({.size = kFourWindows});
  host.SendCommand("splitscreen", {{"mode", kNineWindowLayout}});
  // The window is still visible here, since ShowLiveVideo waits for a first picture.
  const std::string previousConn = ShowLiveVideo(host, camera, kSixthWindow);
  ASSERT_NE(previousConn, "");
  host.SendCommand("splitscreen", {{"mode", kFourWindowLayout}});
  ASSERT_TRUE(host.WaitForPictures(2));
  camera.DropLinks();
  ASSERT_NE(host.WaitForEvent("OnDisconnected").text, "");

  host.SendCommand("disconnect", {{"conn", previousConn}});
  // Removes events of the previous connection, so that the next "OnConnected" belongs to the new
  // one.
  host.TakeEvents();
  host.SendCommand("connectvideo", ConnectArguments(camera, {{"winindex", kSixthWindow}}));
  // The handle comes from "OnConnected", so the test doesn't depend on a first picture in the
  // hidden window.
  const std::string conn = host.WaitForEvent("OnConnected").values.Get("conn").AsString();
  const File recording("hidden.mov");
  host.SendCommand("startrecord", {{"conn", conn}, {"filename", recording.path()}});
  ASSERT_TRUE(host.RunUntil(
      [&] { return recording.Exists() && std::filesystem::file_size(recording.path()) > 50'000; }));
  host.SendCommand("stoprecord", {{"conn", conn}});
  EXPECT_TRUE(host.RunUntil([&] { return recording.ListStreams().starts_with("h264,"); }));
}

// The page shows four of nine windows. When the layout changes, it sends "openvideo" for all windows,
// also for a hidden one whose connection is recording or downloading.
TEST(Recordings, ContinueWhenTheirHiddenWindowIsOpenedAgain) {
  constexpr int kFourWindowLayout = 1, kNineWindowLayout = 4, kSixthWindow = 5;
  const test_devices::Streams streams{test_devices::MakeClip(PaintNoise, WindowVideoOptions())};
  // Both channels have the same video. The requests that the camera receives tell them apart.
  const BubbleCamera camera(
      {.channels = {streams, streams}, .recordings = {{.start = kStart, .end = kStart + 8}}});
  Host host({.size = kFourWindows});
  host.SendCommand("splitscreen", {{"mode", kNineWindowLayout}});
  const std::string conn = ShowLiveVideo(host, camera, kSixthWindow);
  host.SendCommand("splitscreen", {{"mode", kFourWindowLayout}});
  ASSERT_TRUE(host.WaitForPictures(2));
  const auto openVideo = [&](int channel) {
    host.SendCommand("openvideo",
                     {{"conn", conn}, {"winindex", kSixthWindow}, {"channel", channel}});
  };
  // Returns once the file has passed 50,000 bytes and leaves the recording running, so that
  // openVideo meets a connection that is in use.
  const auto record = [&](const File& recording) {
    host.SendCommand("startrecord", {{"conn", conn}, {"filename", recording.path()}});
    return host.RunUntil([&] {
      return recording.Exists() && std::filesystem::file_size(recording.path()) > 50'000;
    });
  };
  const File live("live.mov"), download("download.mov"), other("other.mov");
  ASSERT_TRUE(record(live));
  openVideo(0);

  host.SendCommand("startdownloadplayback",
                   {{"conn", conn}, {"starttime", kStart}, {"endtime", kStart + 8}});
  ASSERT_TRUE(record(download));
  openVideo(0);
  int progress = kStart;
  // Times are at least kStart, so the first smaller number ends the loop. It must be 29401, for a
  // complete download.
  while (progress >= kStart)
    progress = GetNumber(host.WaitForEvent("OnDownLoadProgressUpdate"), "progressnum");
  EXPECT_EQ(progress, 29401);
  // The one request comes from ShowLiveVideo. Opening channel 0 twice more, during the recording
  // and during the download, must not have added another.
  EXPECT_EQ(std::ranges::count(camera.GetRequests(), "open channel=0 stream=0"), 1);

  // Another camera must still replace the recorded one.
  openVideo(1);
  EXPECT_TRUE(camera.WaitForRequest("open channel=1 stream=0"));
  ASSERT_TRUE(record(other));
  openVideo(0);
  // This is the second request for channel 0, because channel 1 had taken its place.
  EXPECT_TRUE(camera.WaitForRequest("open channel=0 stream=0", 2));
}

// When the user enlarges a window, the page often switches to the camera's other stream. If this
// stream has another codec, the recording continues in a second file.
TEST(Recordings, ContinueWhenTheOtherStreamHasAnotherCodec) {
  // Despite the name, the size is that of a window. Only the codec differs from the other stream.
  test_support::VideoOptions large = WindowVideoOptions();
  large.codec = test_support::VideoCodec::kHevc;
  const BubbleCamera camera(
      {.channels = {{test_devices::MakeClip(PaintNoise, large),
                     test_devices::MakeClip(PaintNoise, WindowVideoOptions())}}});
  Host host({.size = kFourWindows});
  const std::string conn = ShowLiveVideo(host, camera, 0);
  const File first("codec.mov");
  // The page names only the first file. The plug-in derives this name by adding " 2" before the
  // extension.
  const File second("codec 2.mov");
  host.SendCommand("startrecord", {{"conn", conn}, {"filename", first.path()}});
  EXPECT_TRUE(host.RunUntil([&] { return first.Exists(); }));
  host.SendCommand("changestreammode", {{"conn", conn}, {"streamid", 1}});
  EXPECT_TRUE(host.RunUntil(
      [&] { return second.Exists() && std::filesystem::file_size(second.path()) > 50'000; }));
  // One command ends the recording, after which both files must be complete, each with the codec
  // of its own stream.
  host.SendCommand("stoprecord", {{"conn", conn}});
  EXPECT_TRUE(host.RunUntil([&] { return first.ListStreams().starts_with("hevc,"); }));
  EXPECT_TRUE(host.RunUntil([&] { return second.ListStreams().starts_with("h264,"); }));
}

}  // namespace
