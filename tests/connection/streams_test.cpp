// Tests how a connection handles a device's frames: pictures, playback, downloads and recordings.
#include <gmock/gmock.h>

#include <cmath>
#include <filesystem>
#include <numeric>
#include <semaphore>
#include <thread>

#include "connection/manager.h"
#include "connection/player.h"
#include "event_log.h"
#include "fake_device.h"
#include "frames.h"
#include "test_support/remove_folder.h"

using std::chrono::milliseconds;
using testing::Contains;
using testing::ElementsAreArray;
using testing::Not;

namespace {

std::vector<int> NumbersBelow(int count) {
  std::vector<int> numbers(count);
  std::iota(numbers.begin(), numbers.end(), 0);
  return numbers;
}

class Streams : public testing::Test {
 protected:
  Streams() {
    std::filesystem::create_directories(folder_);
    manager_.Connect("1.2.3.4:80", "user:pw", conn_);
  }
  ~Streams() override { test_support::RemoveFolder(folder_); }

  void OpenLive(int window) {
    manager_.OpenChannel(0, 0, window, conn_);
    ASSERT_TRUE(events_.WaitFor("status 13"));
  }
  // Sends the frames of a download with the recorder's end marker. "number" counts the connection's
  // downloads from 1.
  void SendDownload(int number, std::vector<SentFrame> frames) {
    frames.push_back(
        {.data = {0, 0, 0, 1, 0, 0, 0, 0}, .type = connection::kVideo, .codec = "H264"});
    ASSERT_TRUE(devices_.WaitForRequest("continue", 2 * number));
    for (const SentFrame& frame : frames) {
      devices_.GetDeviceEvents()->OnRecvRecFrame(frame.AsDeviceFrame());
    }
    ASSERT_TRUE(events_.WaitFor("progress 29401000 29401", number));
  }
  std::vector<int> ShownNumbers() const {
    std::vector<int> numbers;
    for (const EventLog::ShownPicture& picture : events_.ShownPictures())
      numbers.push_back(picture.frameNumber);
    return numbers;
  }

  const std::string folder_ =
      (std::filesystem::temp_directory_path() / ("streams_test_" + std::to_string(getpid())))
          .string();
  FakeDevices devices_;
  EventLog events_;
  ConnectManager2 manager_{events_, devices_.MakeEnvironment()};
  const long conn_ = manager_.CreateConnector();
};

// A player of live video without a decode thread, so that the test decides when each frame is
// processed. Records from the start.
struct LivePlayer {
  LivePlayer(long conn, EventLog& events, const std::string& path) : player(conn, events, reader) {
    buffer.DiscardAllFrames();  // the reader starts with the next frame that is written
    player.ResetForNewDevice(std::make_shared<std::atomic<int>>(0));
    player.StartStream(connection::StreamMode::kLive);
    player.StartRecord(path);
  }

  void Write(const SentFrame& frame) {
    buffer.Write(media::MakeMediaFrame(frame.data, static_cast<media::FrameType>(frame.type),
                                       frame.ms, 0, frame.codec));
  }
  // Processes the next frame. Returns false if there is none.
  bool ProcessNextFrame() {
    const auto frame = reader.Read(base::Clock::now());
    if (!frame) return false;
    player.ReportPlaybackProgress(*frame);
    player.ProcessFrame(*frame);
    return true;
  }

  MediaBuffer buffer{10'240'000};
  MediaBuffer::Reader reader{buffer};
  connection::Player player;
};

TEST_F(Streams, LiveVideoBeginsWithAKeyFrame) {
  OpenLive(2);
  const auto frames = MakeVideo({.frames = 40, .keyFrameDistance = 20});
  for (size_t i = 5; i < frames.size(); ++i) {
    devices_.GetDeviceEvents()->OnRecvFrame(frames[i].AsDeviceFrame());
  }
  ASSERT_TRUE(events_.WaitForPictures(20));
  const auto pictures = events_.ShownPictures();
  EXPECT_EQ(pictures.front().frameNumber, 20);
  EXPECT_EQ(pictures.back().frameNumber, 39);
  EXPECT_TRUE(pictures[0].isFirstOfStream);
  EXPECT_FALSE(pictures[1].isFirstOfStream);
  EXPECT_EQ(pictures[0].window, 2);
  EXPECT_EQ(pictures[0].width, 320);
  EXPECT_EQ(pictures[0].height, 240);
}

// The sound can arrive seconds before the first key frame.
TEST_F(Streams, SoundBeforeTheFirstPictureIsSkipped) {
  OpenLive(0);
  const SentFrame sound{.data = std::vector<uint8_t>(320, 0x55), .codec = "G711A"};
  for (int i = 0; i < 50; ++i) devices_.GetDeviceEvents()->OnRecvFrame(sound.AsDeviceFrame());
  devices_.GetDeviceEvents()->OnRecvFrame(MakeVideo({.frames = 1})[0].AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForPictures(1));
  devices_.GetDeviceEvents()->OnRecvFrame(sound.AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForSound(1));
  EXPECT_EQ(events_.ReceivedSound().size(), sound.data.size());
}

TEST_F(Streams, UnknownCodecNamesAreDecodedAndLoggedOnce) {
  OpenLive(0);
  auto frames = MakeVideo({.frames = 3});
  testing::internal::CaptureStderr();
  for (auto& frame : frames) {
    frame.codec = "H264+";
    devices_.GetDeviceEvents()->OnRecvFrame(frame.AsDeviceFrame());
    const SentFrame sound{.data = std::vector<uint8_t>(320, 0x55), .codec = "OPUS"};
    devices_.GetDeviceEvents()->OnRecvFrame(sound.AsDeviceFrame());
  }
  EXPECT_TRUE(events_.WaitForPictures(3));
  const std::string log = testing::internal::GetCapturedStderr();
  for (const char* const name : {"\"H264+\"", "\"OPUS\""}) {
    const size_t line = log.find(name);
    ASSERT_NE(line, log.npos) << name;
    EXPECT_EQ(log.find(name, line + 1), log.npos) << log;
  }
}

// After the page has requested something else, the old view shows no more pictures, even if the
// device doesn't answer for a while.
TEST_F(Streams, ClosedVideoShowsNoMorePictures) {
  OpenLive(0);
  const auto frames = MakeVideo({.frames = 2});
  devices_.GetDeviceEvents()->OnRecvFrame(frames[0].AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForPictures(1));
  manager_.CloseChannel(conn_);
  devices_.GetDeviceEvents()->OnRecvFrame(frames[0].AsDeviceFrame());
  manager_.OpenChannel(1, 0, 0, conn_);
  ASSERT_TRUE(events_.WaitFor("status 13", 2));
  devices_.GetDeviceEvents()->OnRecvFrame(frames[0].AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForPictures(2));
  EXPECT_EQ(events_.ShownPictures().size(), 2);
  EXPECT_TRUE(events_.ShownPictures()[1].isFirstOfStream);
}

TEST_F(Streams, PausedVideoContinuesWithTheNewestPicture) {
  OpenLive(0);
  const auto frames = MakeVideo({.frames = 3, .keyFrameDistance = 1});
  devices_.GetDeviceEvents()->OnRecvFrame(frames[0].AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForPictures(1));
  manager_.DecoderPause(conn_);
  devices_.GetDeviceEvents()->OnRecvFrame(frames[1].AsDeviceFrame());
  std::this_thread::sleep_for(milliseconds(50));
  EXPECT_EQ(events_.ShownPictures().size(), 1);
  manager_.DecoderResume(conn_);
  devices_.GetDeviceEvents()->OnRecvFrame(frames[2].AsDeviceFrame());
  EXPECT_TRUE(events_.WaitForPictures(2));
}

// Pages may pause video immediately after opening it, but still wait for the first picture.
TEST_F(Streams, VideoPausedBeforeItsFirstPictureStillShowsIt) {
  const auto frames = MakeVideo({.frames = 3, .keyFrameDistance = 1});
  OpenLive(0);
  manager_.DecoderPause(conn_);
  for (const SentFrame& frame : frames)
    devices_.GetDeviceEvents()->OnRecvFrame(frame.AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForPictures(1));
  manager_.StartPlayback(1000, 2000, 0, 0, conn_);
  manager_.DecoderPause(conn_);
  ASSERT_TRUE(devices_.WaitForRequest("continue", 2));
  for (const SentFrame& frame : frames)
    devices_.GetDeviceEvents()->OnRecvRecFrame(frame.AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForPictures(2));
  std::this_thread::sleep_for(milliseconds(50));
  EXPECT_THAT(ShownNumbers(), testing::ElementsAre(0, 0));
}

// Pictures that arrive during the pause aren't shown afterwards, but the recording contains all of
// them.
TEST_F(Streams, PausedLiveVideoIsRecorded) {
  constexpr int kFrames = 60;
  constexpr int kFramesBeforePause = 10;
  const std::string path = folder_ + "/paused.mov";
  LivePlayer live(conn_, events_, path);
  connection::Player& player = live.player;
  for (const SentFrame& frame : MakeVideo({.frames = kFrames}, 0, 2000)) {
    const int number = static_cast<int>(frame.ms / 40);
    if (number == kFramesBeforePause) player.SetPaused(true);
    if (number == kFrames - 1) player.SetPaused(false);
    live.Write(frame);
    live.ProcessNextFrame();
    if (player.GetShowTimeOfPendingPicture()) player.ShowPendingPicture();
  }
  player.StopRecord();
  auto shownNumbers = NumbersBelow(kFramesBeforePause);
  shownNumbers.push_back(kFrames - 1);
  EXPECT_THAT(ShownNumbers(), ElementsAreArray(shownNumbers));
  EXPECT_THAT(ReadFrameNumbers(path), ElementsAreArray(NumbersBelow(kFrames)));
}

// The page switches to the camera's other stream, which has another codec. The recording then
// continues in a second file. Until the first picture of the new stream arrives, the sound is
// written to the first file. Both files are kept if their total size is large enough, even if one
// of them is small.
TEST_F(Streams, RecordingContinuesAfterACodecChange) {
  constexpr int kFrames = 25;
  constexpr int kSoundsWithoutVideo = 25;
  const std::vector<uint8_t> sound(320, 0x55);
  for (const int frameSize : {4000, 0}) {  // the size of each frame in the second stream, in bytes
    const std::string name = folder_ + "/" + std::to_string(frameSize);
    LivePlayer live(conn_, events_, name + ".mov");
    uint64_t ms = 0;
    const auto processSound = [&] {
      live.buffer.Write(media::MakeMediaFrame(sound, media::FrameType::kSound, ms, 0, "G711A"));
      live.ProcessNextFrame();
      ms += 40;
    };
    const auto processVideo = [&](std::vector<SentFrame> frames, const char* codec) {
      for (SentFrame& frame : frames) {
        frame.codec = codec;
        live.Write(frame);
        live.ProcessNextFrame();
        processSound();
      }
    };
    processVideo(MakeVideo({.codec = test_support::VideoCodec::kHevc, .frames = kFrames}), "H265");
    live.buffer.DiscardAllFrames();
    live.player.StartStream(connection::StreamMode::kLive);
    for (int i = 0; i < kSoundsWithoutVideo; ++i) processSound();
    processVideo(MakeVideo({.frames = kFrames}, ms, frameSize), "H264");
    live.player.StopRecord();

    const bool isKept = frameSize > 0;
    EXPECT_EQ(std::filesystem::exists(name + ".mov"), isKept);
    EXPECT_EQ(std::filesystem::exists(name + " 2.mov"), isKept);
    EXPECT_THAT(events_.Texts(),
                Contains("recorded " + std::to_string(isKept) + " " + name + ".mov"));
    if (!isKept) continue;
    EXPECT_THAT(ReadFrameNumbers(name + ".mov"), ElementsAreArray(NumbersBelow(kFrames)));
    EXPECT_THAT(ReadFrameNumbers(name + " 2.mov"), ElementsAreArray(NumbersBelow(kFrames)));
    EXPECT_NEAR(ReadSound(name + ".mov").size(), (kFrames + kSoundsWithoutVideo) * sound.size(),
                2000);
  }
}

// With more cameras than the machine can decode, the view skips to the newest key frame. The
// recording contains all frames, and the sound isn't delayed.
TEST_F(Streams, LateLiveVideoContinuesAtTheNewestKeyFrame) {
  constexpr int kFrames = 60;
  constexpr int kNewestKeyFrame = 40;
  const std::string path = folder_ + "/late.mov";
  LivePlayer live(conn_, events_, path);
  connection::Player& player = live.player;
  const std::vector<uint8_t> sound(320, 0x55);
  for (const SentFrame& frame : MakeVideo({.frames = kFrames, .keyFrameDistance = 20}, 0, 2000)) {
    live.Write(frame);
    live.buffer.Write(media::MakeMediaFrame(sound, media::FrameType::kSound, frame.ms, 0, "G711A"));
  }
  std::this_thread::sleep_for(milliseconds(600));
  while (live.ProcessNextFrame()) {
    EXPECT_EQ(events_.ReceivedSound().size(), (kFrames - kNewestKeyFrame) * sound.size());
    if (player.GetShowTimeOfPendingPicture()) player.ShowPendingPicture();
  }
  player.StopRecord();
  const std::vector<int> allNumbers = NumbersBelow(kFrames);
  EXPECT_THAT(ShownNumbers(),
              ElementsAreArray(allNumbers.begin() + kNewestKeyFrame, allNumbers.end()));
  EXPECT_THAT(ReadFrameNumbers(path), ElementsAreArray(allNumbers));
}

// Four frames arrive while one is decoded, and there is no key frame to which the video could skip.
TEST_F(Streams, LateLiveVideoIsRecordedCompletely) {
  constexpr int kFrames = 150;
  const std::string path = folder_ + "/late.mov";
  LivePlayer live(conn_, events_, path);
  connection::Player& player = live.player;
  const auto processUntilNextPicture = [&] {
    while (live.ProcessNextFrame()) {
      if (!player.GetShowTimeOfPendingPicture()) continue;
      player.ShowPendingPicture();
      return true;
    }
    return false;
  };
  int written = 0;
  for (const SentFrame& frame :
       MakeVideo({.frames = kFrames, .keyFrameDistance = kFrames}, 0, 100'000)) {
    live.Write(frame);
    if (++written % 4 == 0) processUntilNextPicture();
  }
  while (processUntilNextPicture()) {
  }
  player.StopRecord();
  EXPECT_THAT(ReadFrameNumbers(path), ElementsAreArray(NumbersBelow(kFrames)));
}

// A connection to a device that sends live video and is busy with a search. The search ends when
// the test calls searchEnd.release().
struct BusyDevice {
  BusyDevice() {
    manager.Connect("1.2.3.4:80", "user:pw", conn);
    manager.OpenChannel(0, 0, 0, conn);
    EXPECT_TRUE(events.WaitFor("status 13"));
    manager.SearchRec(1000, 2000, 0, conn);
    EXPECT_TRUE(devices.WaitForRequest("find"));
  }

  std::binary_semaphore searchEnd{0};
  FakeDevices devices{[this](const std::string& request) {
    if (request.starts_with("find")) searchEnd.acquire();
    return 0;
  }};
  EventLog events;
  ConnectManager2 manager{events, devices.MakeEnvironment()};
  const long conn = manager.CreateConnector();
};

// While the device is busy with a search, which can take seconds, the page requests another stream.
// Until the device can switch, the old video is recorded but no longer shown.
//
// The test also covers a page that stops a playback although none is running. In this case, the old
// video is shown again after the search.
TEST_F(Streams, LiveVideoIsRecordedUntilTheDeviceSwitches) {
  constexpr int kFrames = 60;
  constexpr int kShownPictures = 10;
  constexpr int kFrameSize = 2000;
  const auto frames = MakeVideo({.frames = kFrames, .keyFrameDistance = 10}, 0, kFrameSize);
  for (const bool switchesStream : {false, true}) {
    SCOPED_TRACE(switchesStream);
    BusyDevice busyDevice;
    auto& [searchEnd, devices, events, manager, conn] = busyDevice;
    const std::string path = folder_ + "/live" + std::to_string(switchesStream) + ".mov";
    manager.StartRecord(path, conn);
    for (int i = 0; i < kFrames; ++i) {
      if (i == kShownPictures) {
        ASSERT_TRUE(events.WaitForPictures(kShownPictures));
        switchesStream ? manager.OpenChannel(1, 0, 0, conn) : manager.StopPlayback(conn);
      }
      devices.GetDeviceEvents()->OnRecvFrame(frames[i].AsDeviceFrame());
    }
    // The newest frames haven't been written to the file yet.
    const auto isRecorded = [&] {
      return std::filesystem::file_size(path) > kFrames / 2 * kFrameSize;
    };
    for (int i = 0; i < 1000 && !isRecorded(); ++i) std::this_thread::sleep_for(milliseconds(10));
    EXPECT_TRUE(isRecorded());
    EXPECT_EQ(events.ShownPictures().size(), kShownPictures);
    searchEnd.release();
    if (!switchesStream) {
      EXPECT_TRUE(events.WaitForPictures(kShownPictures + 1));
      continue;
    }
    ASSERT_TRUE(events.WaitFor("status 13", 2));
    EXPECT_EQ(events.ShownPictures().size(), kShownPictures);
  }
}

// The device sends more frames than the buffer can hold, as fast as possible. The recording has a
// gap of ten minutes.
TEST_F(Streams, PlaybackLosesNoFramesAndKeepsItsSpeed) {
  constexpr int kFrames = 300;
  constexpr int kFramesBeforeGap = 150;
  constexpr milliseconds kFrameInterval{4};
  manager_.StartPlayback(1000, 2000, 0, 4, conn_);
  ASSERT_TRUE(devices_.WaitForRequest("continue", 2));
  auto frames = MakeVideo({.frames = kFrames}, 0, 60'000);
  for (int i = 0; i < kFrames; ++i) {
    frames[i].ms = i * kFrameInterval.count() + (i >= kFramesBeforeGap ? 600'000 : 0);
    frames[i].seconds = 1000 + i / 25 + (i >= kFramesBeforeGap ? 600 : 0);
  }
  const SentFrame sound{.data = std::vector<uint8_t>(320, 0x55), .codec = "G711A"};
  for (const SentFrame& frame : frames) {
    devices_.GetDeviceEvents()->OnRecvRecFrame(frame.AsDeviceFrame());
    devices_.GetDeviceEvents()->OnRecvRecFrame(sound.AsDeviceFrame());
  }
  ASSERT_TRUE(events_.WaitForPictures(kFrames));
  EXPECT_THAT(ShownNumbers(), ElementsAreArray(NumbersBelow(kFrames)));

  const auto pictures = events_.ShownPictures();
  EXPECT_GT(pictures[kFramesBeforeGap - 1].time - pictures[0].time,
            kFrameInterval * (kFramesBeforeGap - 1) - milliseconds(200));
  EXPECT_LT(pictures[kFramesBeforeGap].time - pictures[kFramesBeforeGap - 1].time,
            std::chrono::seconds(10));
  EXPECT_THAT(devices_.Requests(), Contains("pause"));
  EXPECT_TRUE(devices_.WaitForRequest("continue", 3));
  EXPECT_THAT(events_.Texts(), Contains("time 0 1000"));
  EXPECT_THAT(events_.Texts(), Contains("time 0 1611"));
  EXPECT_TRUE(events_.WaitForSound(kFrames * 320));
}

// The user drags the page's slider, so the next seeks arrive before each picture.
TEST_F(Streams, EverySeekThatReachesTheDeviceShowsItsFirstPicture) {
  constexpr int kSeeks = 5;
  const auto frames = MakeVideo({.frames = 2 * kSeeks, .keyFrameDistance = 2});
  std::vector<int> firstPictures;
  manager_.StartPlayback(1000, 9999, 0, 0, conn_);
  for (int i = 0; i < kSeeks; ++i) {
    ASSERT_TRUE(devices_.WaitForRequest("continue", 2 * (i + 1)));
    for (const int start : {2000, 3000, 1001 + i}) {
      manager_.StartPlayback(start, 9999, 0, 0, conn_);
    }
    std::this_thread::sleep_for(milliseconds(20));  // the device needs some time for the picture
    const std::string nextSeek = "play 0 " + std::to_string(1001 + i) + " 9999";
    EXPECT_THAT(devices_.Requests(), Not(Contains(nextSeek))) << "it hasn't waited for the picture";
    for (const int frame : {2 * i, 2 * i + 1}) {
      devices_.GetDeviceEvents()->OnRecvRecFrame(frames[frame].AsDeviceFrame());
    }
    ASSERT_TRUE(devices_.WaitForRequest(nextSeek));
    firstPictures.push_back(2 * i);
  }
  EXPECT_EQ(ShownNumbers(), firstPictures);
  EXPECT_THAT(devices_.Requests(), Not(Contains("play 0 2000 9999")));
}

// The user drags the slider of a paused playback, so the page pauses it again after each seek.
TEST_F(Streams, PausedPlaybackFollowsTheSlider) {
  const auto frames = MakeVideo({.frames = 4, .keyFrameDistance = 2});
  manager_.StartPlayback(1000, 9999, 0, 0, conn_);
  ASSERT_TRUE(devices_.WaitForRequest("continue", 2));
  for (int start = 2000; start <= 2020; ++start) {
    manager_.StartPlayback(start, 9999, 0, 0, conn_);
    manager_.DecoderPause(conn_);
  }
  devices_.GetDeviceEvents()->OnRecvRecFrame(frames[0].AsDeviceFrame());
  ASSERT_TRUE(devices_.WaitForRequest("play 0 2020 9999"));
  EXPECT_THAT(devices_.Requests(), Not(Contains("play 0 2000 9999")));
  for (const int i : {2, 3}) devices_.GetDeviceEvents()->OnRecvRecFrame(frames[i].AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForPictures(2));
  std::this_thread::sleep_for(milliseconds(100));
  EXPECT_EQ(ShownNumbers(), (std::vector<int>{0, 2}));
}

// While the user drags the slider, the next seek can arrive before the device has begun to play at
// the previous position. The player then shows only the first picture of this position.
TEST_F(Streams, PositionsBetweenTwoSeeksAreSilentAndNotReported) {
  std::function<void()> onStop = [] {};
  FakeDevices devices([&](const std::string& request) {
    if (request == "stop") std::exchange(onStop, [] {})();
    return 0;
  });
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  const auto seek = [&](int start) { manager.StartPlayback(start, 9999, 0, 0, conn); };
  onStop = [&] { seek(1002); };
  const SentFrame sound{.data = std::vector<uint8_t>(320, 0x55), .codec = "G711A"};
  SentFrame picture = MakeVideo({.frames = 1})[0];
  for (int start = 1000; start <= 1002; ++start) {
    if (start < 1002) seek(start);
    ASSERT_TRUE(devices.WaitForRequest("play 0 " + std::to_string(start)));
    picture.seconds = start;
    devices.GetDeviceEvents()->OnRecvRecFrame(picture.AsDeviceFrame());
    devices.GetDeviceEvents()->OnRecvRecFrame(sound.AsDeviceFrame());
    ASSERT_TRUE(events.WaitForPictures(start - 999));
    if (start != 1001) {
      ASSERT_TRUE(events.WaitForSound(start == 1000 ? 320 : 640));
    }
  }
  EXPECT_EQ(events.ReceivedSound().size(), 640);
  EXPECT_THAT(events.Texts(), Contains("time 0 1000"));
  EXPECT_THAT(events.Texts(), Not(Contains("time 0 1001")));
  EXPECT_THAT(events.Texts(), Contains("time 0 1002"));
}

// The playback hasn't shown a picture yet when the page requests another camera.
TEST_F(Streams, OtherVideoDoesNotWaitForThePictureOfAPlayback) {
  manager_.StartPlayback(1000, 9999, 0, 0, conn_);
  ASSERT_TRUE(devices_.WaitForRequest("continue", 2));
  manager_.StartPlayback(2000, 9999, 0, 0, conn_);
  const auto requestTime = base::Clock::now();
  manager_.StartPlayback(2000, 9999, 1, 0, conn_);
  ASSERT_TRUE(devices_.WaitForRequest("play 1 2000 9999"));
  manager_.StartPlayback(3000, 9999, 1, 0, conn_);
  manager_.OpenChannel(0, 0, 0, conn_);
  ASSERT_TRUE(devices_.WaitForRequest("open 0/0"));
  EXPECT_LT(base::Clock::now() - requestTime, std::chrono::seconds(5));
}

// The recorder's clock was set back by an hour during the recording.
TEST_F(Streams, PlaybackReportsTheTimesOfTheRecording) {
  manager_.StartPlayback(9000, 9999, 0, 0, conn_);
  ASSERT_TRUE(devices_.WaitForRequest("continue", 2));
  auto frames = MakeVideo({.frames = 4});
  const uint32_t seconds[] = {9000, 9001, 5401, 5402};
  for (size_t i = 0; i < frames.size(); ++i) {
    frames[i].seconds = seconds[i];
    devices_.GetDeviceEvents()->OnRecvRecFrame(frames[i].AsDeviceFrame());
  }
  EXPECT_TRUE(events_.WaitFor("time 0 5402"));
}

// The page first requests the download, and then sends the path of its file. The file must not
// contain the live video that arrived before the download.
TEST_F(Streams, DownloadIsWrittenCompletely) {
  constexpr int kFrames = 300;
  const std::string path = folder_ + "/download.mov";
  OpenLive(0);
  for (const SentFrame& frame : MakeVideo({.frames = 10})) {
    devices_.GetDeviceEvents()->OnRecvFrame(frame.AsDeviceFrame());
  }
  ASSERT_TRUE(events_.WaitForPictures(10));
  manager_.DownloadStartPlayback(1000, 2000, 0, conn_);
  manager_.StartRecord(path, conn_);
  std::vector<SentFrame> frames = MakeVideo({.frames = kFrames}, 7'000, 60'000);
  const SentFrame parameterSet{
      .data = {0, 0, 0, 1, 0x68, 0xce, 0x3c, 0x80}, .type = connection::kVideo, .codec = "H264"};
  frames.push_back(parameterSet);
  SendDownload(1, frames);
  manager_.StopRecord(conn_);
  manager_.DownloadStopPlayback(conn_);
  manager_.Disconnect(conn_);
  ASSERT_TRUE(events_.WaitFor("status 9"));
  EXPECT_THAT(ReadFrameNumbers(path), ElementsAreArray(NumbersBelow(kFrames)));
  EXPECT_EQ(events_.ShownPictures().size(), 10);
  EXPECT_THAT(events_.Texts(), Contains("progress 7000 0"));
}

TEST_F(Streams, FilesOfDownloadsCanBeNamedBeforehand) {
  constexpr int kFrames = 60;
  OpenLive(0);
  for (const int number : {1, 2}) {
    const std::string path = folder_ + "/" + std::to_string(number) + ".mov";
    manager_.StartRecord(path, conn_);
    manager_.DownloadStartPlayback(1000, 2000, 0, conn_);
    SendDownload(number, MakeVideo({.frames = kFrames}, 0, 2000));
    manager_.StopRecord(conn_);
    ASSERT_TRUE(events_.WaitFor("recorded 1 " + path));
    EXPECT_THAT(ReadFrameNumbers(path), ElementsAreArray(NumbersBelow(kFrames)));
  }
}

// The page can send the path of a download's file while the connection is still receiving live
// video or the previous download. The new file must not contain any of this earlier video.
TEST_F(Streams, FileOfADownloadContainsNothingElse) {
  constexpr int kFrames = 60;
  const std::string path = folder_ + "/download.mov";
  const std::string nextPath = folder_ + "/next.mov";
  LivePlayer live(conn_, events_, path);
  const auto processFrames = [&](const std::vector<SentFrame>& frames) {
    for (const SentFrame& frame : frames) {
      live.Write(frame);
      live.ProcessNextFrame();
    }
  };
  processFrames(MakeVideo({.frames = 20}, 0, 4000));
  for (const std::string& currentPath : {path, nextPath}) {
    EXPECT_TRUE(std::filesystem::exists(currentPath));
    live.buffer.DiscardAllFrames();
    live.player.StartStream(connection::StreamMode::kDownload);
    processFrames(MakeVideo({.frames = kFrames}, 0, 2000));
    if (currentPath == nextPath) break;
    live.player.StartRecord(nextPath);
    processFrames(MakeVideo({.frames = 20}, 60'000, 4000));
  }
  EXPECT_TRUE(live.player.StopRecord());
  EXPECT_THAT(ReadFrameNumbers(path), ElementsAreArray(NumbersBelow(kFrames)));
  EXPECT_THAT(ReadFrameNumbers(nextPath), ElementsAreArray(NumbersBelow(kFrames)));
}

TEST_F(Streams, DownloadWithWriteErrorsIsntReportedComplete) {
  std::vector<SentFrame> frames = MakeVideo({.frames = 60}, 0, 2000);
  frames.push_back({.data = {0, 0, 0, 1, 0, 0, 0, 0}, .type = connection::kVideo, .codec = "H264"});
  for (const bool canBeWritten : {false, true}) {
    LivePlayer download(conn_, events_, folder_ + (canBeWritten ? "/a.mov" : "/missing/a.mov"));
    download.player.StartStream(connection::StreamMode::kDownload);
    for (const SentFrame& frame : frames) {
      download.Write(frame);
      download.ProcessNextFrame();
    }
    const auto isComplete = Contains("progress 29401000 29401");
    EXPECT_EQ(testing::Value(events_.Texts(), isComplete), canBeWritten);
  }
}

// The device is busy with a search for longer than kMaxTimeBeforeDownload.
TEST_F(Streams, DownloadKeepsItsFileWhileTheDeviceIsBusy) {
  BusyDevice busyDevice;
  auto& [searchEnd, devices, events, manager, conn] = busyDevice;
  const std::string path = folder_ + "/download.mov";
  const auto frames = MakeVideo({.frames = 60}, 0, 2000);
  manager.StartRecord(path, conn);
  for (int i = 0; i < 20; ++i) devices.GetDeviceEvents()->OnRecvFrame(frames[i].AsDeviceFrame());
  ASSERT_TRUE(events.WaitForPictures(20));
  manager.DownloadStartPlayback(1000, 2000, 0, conn);
  std::this_thread::sleep_for(milliseconds(3100));
  searchEnd.release();
  ASSERT_TRUE(devices.WaitForRequest("continue", 2));
  for (const SentFrame& frame : frames)
    devices.GetDeviceEvents()->OnRecvRecFrame(frame.AsDeviceFrame());
  ASSERT_TRUE(events.WaitFor("progress", frames.size()));
  manager.StopRecord(conn);
  ASSERT_TRUE(events.WaitFor("recorded 1 " + path));
  EXPECT_THAT(ReadFrameNumbers(path), ElementsAreArray(NumbersBelow(60)));
}

// Some recorders put a marker of 8 bytes before each frame, which no codec allows.
TEST_F(Streams, MarkerOfTheRecorderIsRemovedFromFiles) {
  int downloads = 0;
  const auto downloadAndGetSize = [&](const std::vector<uint8_t>& marker) {
    ++downloads;
    // An AVI file, because the size of a QuickTime file changes when its fragments are merged.
    const std::string path = folder_ + "/" + std::to_string(downloads) + ".avi";
    manager_.DownloadStartPlayback(1000, 2000, 0, conn_);
    manager_.StartRecord(path, conn_);
    std::vector<SentFrame> frames = MakeVideo({.frames = 100}, 0, 2000);
    for (SentFrame& frame : frames) {
      frame.data.insert(frame.data.begin(), marker.begin(), marker.end());
    }
    SendDownload(downloads, frames);
    manager_.StopRecord(conn_);
    EXPECT_TRUE(events_.WaitFor("recorded 1 " + path));
    return std::filesystem::file_size(path);
  };
  EXPECT_EQ(downloadAndGetSize({0, 0, 0, 1, 9, 0x10, 0, 0}), downloadAndGetSize({}));
}

// Normal video can begin with the same 8 bytes as the marker that some recorders send: an access
// unit delimiter has 6 bytes, and the next unit begins with two zeros. Only the delimiter may be
// removed.
TEST_F(Streams, RecordingsWithDelimitersAreShown) {
  manager_.StartPlayback(1000, 2000, 0, 0, conn_);
  ASSERT_TRUE(devices_.WaitForRequest("continue", 2));
  constexpr uint8_t kDelimiter[] = {0, 0, 0, 1, 9, 0x10};
  for (SentFrame& frame : MakeVideo({.frames = 3})) {
    frame.data.insert(frame.data.begin(), std::begin(kDelimiter), std::end(kDelimiter));
    devices_.GetDeviceEvents()->OnRecvRecFrame(frame.AsDeviceFrame());
  }
  EXPECT_TRUE(events_.WaitForPictures(3));
}

TEST_F(Streams, LiveVideoContinuesAfterARefusedDownload) {
  FakeDevices devices([](const std::string& request) { return request.starts_with("play"); });
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  const std::string path = folder_ + "/refused.mov";
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  manager.OpenChannel(0, 0, 0, conn);
  ASSERT_TRUE(events.WaitFor("status 13"));
  manager.DownloadStartPlayback(1000, 2000, 0, conn);
  manager.StartRecord(path, conn);
  ASSERT_TRUE(devices.WaitForRequest("play"));
  manager.PtzCtrl(1, 0, conn);  // carried out after the refused download
  ASSERT_TRUE(devices.WaitForRequest("ptz"));
  const auto frames = MakeVideo({.frames = 10});
  for (const SentFrame& frame : frames)
    devices.GetDeviceEvents()->OnRecvFrame(frame.AsDeviceFrame());
  EXPECT_TRUE(events.WaitForPictures(frames.size()));
  EXPECT_FALSE(std::filesystem::exists(path));
}

// The handle is used again for the next device.
TEST_F(Streams, RecordingWithoutADeviceDoesntRecordTheNextOne) {
  OpenLive(0);
  manager_.Disconnect(conn_);
  EXPECT_FALSE(manager_.StartRecord(folder_ + "/late.mov", conn_));
  EXPECT_FALSE(manager_.GetRecordState(conn_));
  manager_.Connect("1.2.3.4:80", "user:pw", conn_);
  manager_.OpenChannel(0, 0, 0, conn_);
  ASSERT_TRUE(events_.WaitFor("status 13", 2));
  for (const SentFrame& frame : MakeVideo({.frames = 20})) {
    devices_.GetDeviceEvents()->OnRecvFrame(frame.AsDeviceFrame());
  }
  ASSERT_TRUE(events_.WaitForPictures(20));
  manager_.Disconnect(conn_);
  ASSERT_TRUE(events_.WaitFor("status 9", 2));
  EXPECT_THAT(events_.Texts(), Not(Contains(testing::HasSubstr("recorded"))));
}

TEST_F(Streams, ShortRecordingIsDeleted) {
  const std::string path = folder_ + "/short.mov";
  const std::string olderPath = folder_ + "/older.mov";
  std::fclose(std::fopen(olderPath.c_str(), "w"));
  OpenLive(0);
  manager_.StartRecord(olderPath, conn_);
  // The recording ends before the first key frame, so nothing is written.
  manager_.StopRecord(conn_);
  manager_.StartRecord(path, conn_);
  for (const SentFrame& frame : MakeVideo({.frames = 10})) {
    devices_.GetDeviceEvents()->OnRecvFrame(frame.AsDeviceFrame());
  }
  ASSERT_TRUE(events_.WaitForPictures(10));
  EXPECT_TRUE(std::filesystem::exists(path));
  manager_.StopRecord(conn_);
  ASSERT_TRUE(events_.WaitFor("progress 29402000 29402"));
  EXPECT_FALSE(std::filesystem::exists(path));
  EXPECT_TRUE(std::filesystem::exists(olderPath));
  EXPECT_THAT(events_.Texts(), Contains(testing::HasSubstr("29402")).Times(1));
}

TEST_F(Streams, RecordingsAreKeptFrom50000BytesOn) {
  // The size of each of the ten frames; the file is a little larger than their sum.
  for (const int frameSize : {4700, 5100}) {
    const std::string path = folder_ + "/" + std::to_string(frameSize) + ".mov";
    LivePlayer live(conn_, events_, path);
    for (const SentFrame& frame : MakeVideo({.frames = 10}, 0, frameSize)) {
      live.Write(frame);
      live.ProcessNextFrame();
    }
    live.player.StopRecord();
    EXPECT_EQ(std::filesystem::exists(path), frameSize == 5100);
  }
}

// A snapshot can be requested before the video is opened, but not after it was closed.
TEST_F(Streams, CaptureWritesTheNextPicture) {
  const std::string path = folder_ + "/picture.png";
  manager_.CaptureImage(path, true, conn_);
  ASSERT_TRUE(events_.WaitFor("progress 0 99999"));
  OpenLive(0);
  devices_.GetDeviceEvents()->OnRecvFrame(MakeVideo({.frames = 1})[0].AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForPictures(1));
  EXPECT_THAT(ReadFrameNumbers(path), testing::ElementsAre(0));

  manager_.CloseChannel(conn_);
  manager_.CaptureImage(path, true, conn_);
  manager_.PtzCtrl(1, 0, conn_);  // carried out after the snapshot request
  ASSERT_TRUE(devices_.WaitForRequest("ptz"));
  manager_.Disconnect(conn_);
  ASSERT_TRUE(events_.WaitFor("status 9"));
  EXPECT_THAT(events_.Texts(), Contains("progress 0 99999").Times(1));
  EXPECT_THAT(events_.Texts(), Contains("picture 1 " + path));
}

// The user pauses a playback in order to save its picture. The next picture is already decoded.
TEST_F(Streams, CaptureWritesThePictureOfAPausedPlayback) {
  const std::string path = folder_ + "/picture.png";
  manager_.StartPlayback(1000, 2000, 0, 0, conn_);
  ASSERT_TRUE(devices_.WaitForRequest("continue", 2));
  for (const SentFrame& frame : MakeVideo({.frames = 10}))
    devices_.GetDeviceEvents()->OnRecvRecFrame(frame.AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForPictures(3));
  manager_.DecoderPause(conn_);
  manager_.CaptureImage(path, true, conn_);
  ASSERT_TRUE(events_.WaitFor("picture 1 " + path));
  EXPECT_THAT(ReadFrameNumbers(path), testing::ElementsAre(ShownNumbers().back()));
  const std::vector<std::string> texts = events_.Texts();
  EXPECT_LT(std::ranges::find(texts, "progress 0 99999"),
            std::ranges::find(texts, "picture 1 " + path));
}

TEST_F(Streams, PicturesHaveTheLensCircleOfTheDevice) {
  OpenLive(0);
  std::vector<uint8_t> information(64);
  information[8] = 160;
  information[12] = 120;
  information[16] = 100;
  const auto send = [&](std::span<const uint8_t> data) {
    devices_.GetDeviceEvents()->OnRecvFrame({.data = data, .type = connection::kDeviceInformation});
  };
  send(information);
  send(std::span(information).first(20));  // this information is incomplete
  send({});
  devices_.GetDeviceEvents()->OnRecvFrame(MakeVideo({.frames = 1})[0].AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForPictures(1));
  EXPECT_EQ(events_.LastPicture().lens.x, 160);
  EXPECT_EQ(events_.LastPicture().lens.y, 120);
  EXPECT_EQ(events_.LastPicture().lens.radius, 100);
  EXPECT_TRUE(events_.LastPicture().wallMode);

  // The user sets a lens circle with a radius of 50 pixels. Then the user sets the radius to 0, so
  // that the circle is detected in the pictures.
  const auto paintBrightDisc = [](test_support::Picture& picture, int, int64_t) {
    for (int y = 10; y < 230; ++y) {
      const int halfWidth = static_cast<int>(std::sqrt(110 * 110 - (y - 120) * (y - 120)));
      picture.Fill(160 - halfWidth, y, 2 * halfWidth, 1, {220, 220, 220});
    }
  };
  const auto unit = test_support::EncodeVideo(paintBrightDisc, {.frames = 1})[0];
  size_t shownPictures = 1;
  for (const auto& [userRadius, expectedRadius] : {std::pair{50, 50}, std::pair{0, 110}}) {
    manager_.UpdateCircleCenter(userRadius, 100, 100, conn_);
    devices_.GetDeviceEvents()->OnRecvFrame(
        {.data = unit.data, .type = connection::kKeyFrame, .timeMs = 1000, .codec = "H264"});
    ASSERT_TRUE(events_.WaitForPictures(++shownPictures));
    EXPECT_NEAR(events_.LastPicture().lens.radius, expectedRadius, 3);
  }
}

TEST_F(Streams, LensCircleIsResetForTheNextDevice) {
  // The device information. The 0 at offset 56 means that the camera is mounted on a wall.
  std::vector<uint8_t> information(64);
  information[8] = information[12] = information[16] = 100;
  for (const bool hasLens : {true, false}) {
    manager_.Connect("1.2.3.4:80", "user:pw", conn_);
    manager_.OpenChannel(0, 0, 0, conn_);
    ASSERT_TRUE(events_.WaitFor("status 13", hasLens ? 1 : 2));
    if (hasLens)
      devices_.GetDeviceEvents()->OnRecvFrame(
          {.data = information, .type = connection::kDeviceInformation});
    devices_.GetDeviceEvents()->OnRecvFrame(MakeVideo({.frames = 1})[0].AsDeviceFrame());
    ASSERT_TRUE(events_.WaitForPictures(hasLens ? 1 : 2));
    EXPECT_EQ(events_.LastPicture().wallMode, hasLens);
    EXPECT_EQ(events_.LastPicture().lens.radius, hasLens ? 100 : 0);
  }
}

// When a device plays a recording, it can also send device information. This contains the lens
// circle of the recorded pictures.
TEST_F(Streams, PicturesOfARecordingHaveItsLensCircle) {
  manager_.StartPlayback(1000, 2000, 0, 0, conn_);
  ASSERT_TRUE(devices_.WaitForRequest("continue", 2));
  std::vector<uint8_t> information(64);
  information[8] = 160;
  information[12] = 120;
  information[16] = 100;
  devices_.GetDeviceEvents()->OnRecvRecFrame(
      {.data = information, .type = connection::kDeviceInformation});
  devices_.GetDeviceEvents()->OnRecvRecFrame(MakeVideo({.frames = 1})[0].AsDeviceFrame());
  ASSERT_TRUE(events_.WaitForPictures(1));
  EXPECT_EQ(events_.LastPicture().lens.radius, 100);

  // The lens circle of the next recording arrives while pictures of this one are still waiting.
  const auto play = [&](const test_support::VideoOptions& options, uint64_t ms) {
    devices_.GetDeviceEvents()->OnRecvRecFrame(
        {.data = information, .type = connection::kDeviceInformation});
    for (const SentFrame& frame : MakeVideo(options, ms))
      devices_.GetDeviceEvents()->OnRecvRecFrame(frame.AsDeviceFrame());
  };
  play({.frames = 10}, 40);
  information[8] = 80;
  information[12] = 60;
  information[16] = 50;
  play({.width = 160, .height = 120, .frames = 10}, 440);
  ASSERT_TRUE(events_.WaitForPictures(21));
  EXPECT_EQ(events_.LastPicture().width, 160);
  EXPECT_EQ(events_.LastPicture().lens.radius, 50);
}

// Frames of all types arrive while connections are opened, closed and destroyed.
TEST(Connections, CanBeDestroyedWhileTheDeviceSends) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  std::atomic<bool> stop = false;
  std::thread device([&] {
    const auto frames = MakeVideo({.frames = 5});
    const std::vector<uint8_t> invalidData(40, 0xff);
    while (!stop) {
      const auto deviceEvents = devices.GetDeviceEvents();
      if (!deviceEvents) continue;
      for (const SentFrame& frame : frames) {
        deviceEvents->OnRecvFrame(frame.AsDeviceFrame());
        deviceEvents->OnRecvRecFrame(frame.AsDeviceFrame());
      }
      for (const uint32_t type : {0, 1, 2, 3, 15, 99}) {
        for (const size_t length : {0, 1, 7, 8, 20, 36, 40}) {
          deviceEvents->OnRecvFrame(
              {.data = std::span(invalidData).first(length), .type = type, .codec = "AAC"});
        }
      }
      deviceEvents->OnVconRecv(reinterpret_cast<void*>(1), "{}");
      deviceEvents->OnDisconnect(5);
    }
  });
  for (int round = 0; round < 100; ++round) {
    const long conn = manager.CreateConnector();
    manager.Connect("1.2.3.4:80", "user:pw", conn);
    manager.SendData("{}", conn);
    manager.OpenChannel(0, 0, round % 4, conn);
    if (round % 3 == 0) manager.StartPlayback(0, 1, 0, 0, conn);
    if (round % 5 == 0) {
      EXPECT_TRUE(events.WaitFor("status 3 ", round / 5 + 1));
    }
    if (round % 2 == 0) manager.Disconnect(conn);
    manager.DestroyConnector(conn);
    EXPECT_EQ(manager.GetScreenIndex(conn), -1);
  }
  stop = true;
  device.join();
}

}  // namespace
