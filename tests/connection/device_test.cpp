// Tests connections to simulated cameras, with the real device library and the real decoders.
#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "connection/manager.h"
#include "event_log.h"
#include "frames.h"
#include "test_devices/camera.h"
#include "test_devices/delayed_line.h"
#include "test_support/remove_folder.h"
#include "test_support/test_sound.h"

using std::chrono::milliseconds;
using test_devices::BubbleCamera;
using test_devices::MakeClip;
using test_devices::SoupCamera;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr int kClipFrames = 50;

std::string GetAddress(const test_devices::SimulatedCamera& camera) {
  return "127.0.0.1:" + std::to_string(camera.port());
}

// Returns whether the numbers are consecutive. The clip is played in a loop.
bool AreConsecutive(const std::vector<int>& numbers) {
  for (size_t i = 1; i < numbers.size(); ++i) {
    if (numbers[i] != (numbers[i - 1] + 1) % kClipFrames) return false;
  }
  return !numbers.empty();
}

class Device : public testing::Test {
 protected:
  Device() { std::filesystem::create_directories(folder_); }
  ~Device() override { test_support::RemoveFolder(folder_); }

  std::vector<int> ShownNumbers() const {
    std::vector<int> numbers;
    for (const EventLog::ShownPicture& picture : events_.ShownPictures())
      numbers.push_back(picture.frameNumber);
    return numbers;
  }

  const std::string folder_ =
      std::filesystem::temp_directory_path() / ("device_test_" + std::to_string(getpid()));
  EventLog events_;
  ConnectManager2 manager_{events_};
  const long conn_ = manager_.CreateConnector();
};

template <class Camera>
class LiveVideo : public Device {
 protected:
  Camera camera_;
};
using Cameras = testing::Types<BubbleCamera, SoupCamera>;
TYPED_TEST_SUITE(LiveVideo, Cameras);

TYPED_TEST(LiveVideo, ShowsThePicturesOfTheCamera) {
  this->manager_.Connect(GetAddress(this->camera_), "admin:pw", this->conn_);
  this->manager_.OpenChannel(0, 0, 5, this->conn_);
  ASSERT_TRUE(this->events_.WaitForPictures(25));
  EXPECT_THAT(this->events_.Statuses(), ElementsAre(0, 3, 13));
  EXPECT_TRUE(AreConsecutive(this->ShownNumbers()));
  EXPECT_EQ(this->events_.ShownPictures()[0].window, 5);

  const connection::Picture shown = this->events_.LastPicture();
  test_support::Picture picture(shown.width, shown.height);
  std::copy_n(shown.rgba.get(), picture.rgba.size(), picture.rgba.begin());
  const auto sentPictures =
      test_support::DecodeVideo(this->camera_.options().channels[0][0]->frames);
  EXPECT_LT(test_support::MeanColourDifference(
                picture, sentPictures.at(test_support::ReadFrameNumber(picture))),
            1);

  ASSERT_TRUE(this->events_.WaitForSound(4000));
  const std::vector<int16_t> sound = this->events_.ReceivedSound();
  EXPECT_GT(test_support::ToneShare(sound.data(), sound.size(), 8000, 440), 0.9);
}

TEST_F(Device, RefusesAWrongPassword) {
  BubbleCamera camera;
  manager_.Connect(GetAddress(camera), "admin:wrong", conn_);
  ASSERT_TRUE(events_.WaitFor("status 10 code 0"));
  manager_.OpenChannel(0, 0, 0, conn_);
  manager_.Connect(GetAddress(camera), "admin:pw", conn_);
  ASSERT_TRUE(events_.WaitFor("status 3"));
  EXPECT_THAT(events_.Statuses(), ElementsAre(0, 10, 0, 3));
}

TEST_F(Device, IsReportedWhenItIsLost) {
  BubbleCamera camera;
  manager_.Connect(GetAddress(camera), "admin:pw", conn_);
  manager_.OpenChannel(0, 0, 0, conn_);
  ASSERT_TRUE(events_.WaitForPictures(1));
  camera.DropLinks();
  ASSERT_TRUE(events_.WaitFor("status 8 code 5 window 0"));
  manager_.Connect(GetAddress(camera), "admin:pw", conn_);
  manager_.OpenChannel(0, 0, 0, conn_);
  EXPECT_TRUE(events_.WaitFor("status 13", 2));
}

// The user clicks on several cameras without a pause. The first one never answers.
TEST_F(Device, OnlyTheLastClickedCameraIsShown) {
  BubbleCamera silentCamera;
  silentCamera.SetFaults({.sendsNothing = true});
  BubbleCamera firstCamera;
  BubbleCamera lastCamera(
      {.user = "other",
       .password = "secret",
       .channels = {{MakeClip(test_support::PaintTestPicture, {.width = 160, .height = 120})}}});
  const auto click = [&](const test_devices::SimulatedCamera& camera, const char* verify) {
    manager_.Disconnect(conn_);
    manager_.Connect(GetAddress(camera), verify, conn_);
    manager_.OpenChannel(0, 0, 1, conn_);
  };
  click(silentCamera, "admin:pw");
  while (silentCamera.CountLinks() == 0) std::this_thread::sleep_for(milliseconds(1));
  const auto start = base::Clock::now();
  for (int i = 0; i < 5; ++i) click(firstCamera, "admin:pw");
  click(lastCamera, "other:secret");
  ASSERT_TRUE(events_.WaitForPicture(1, 160));
  EXPECT_LT(base::Clock::now() - start, std::chrono::seconds(8)) << "waited for the silent camera";
  EXPECT_THAT(lastCamera.GetRequests(), Not(Contains(HasSubstr("admin"))));
}

// During a switch, each window needs two links for a moment, so eight links are enough for four
// windows. The page assigns the cameras to its connections in a different order each time, and
// sometimes switches to the next layout before all windows show their video.
TEST_F(Device, RecorderWithFewLinksServesEveryWindow) {
  BubbleCamera recorders[] = {BubbleCamera({.maxLinks = 8}), BubbleCamera({.maxLinks = 8})};
  test_devices::DelayedLine lines[] = {{recorders[0].port(), milliseconds(25)},
                                       {recorders[1].port(), milliseconds(25)}};
  const auto countVideoRequests = [&] {
    return std::ranges::count_if(recorders[0].GetRequests(), [](const std::string& request) {
      return request.starts_with("GET /bubble/live");
    });
  };
  std::vector<long> conns = {conn_};
  while (conns.size() < 8) conns.push_back(manager_.CreateConnector());
  for (int layout = 1; layout <= 50; ++layout) {
    const int requestsBefore = static_cast<int>(countVideoRequests());
    for (const long conn : conns) manager_.Disconnect(conn);
    std::ranges::rotate(conns, conns.begin() + 1);
    for (int window = 0; window < 8; ++window) {
      const std::string address = "127.0.0.1:" + std::to_string(lines[window % 2].port());
      manager_.Connect(address, "admin:pw", conns[window]);
      manager_.OpenChannel(0, 0, window, conns[window]);
    }
    const int links = layout % 5 == 0 ? 8 : 5;
    ASSERT_TRUE(recorders[0].WaitForRequest("GET /bubble/live", requestsBefore + links));
  }
  for (const BubbleCamera& recorder : recorders) {
    EXPECT_THAT(recorder.GetRequests(), Not(Contains("refused a link")));
  }
}

TEST_F(Device, ManagerIsDestroyedWithoutWaitingForIt) {
  BubbleCamera silentCamera;
  silentCamera.SetFaults({.sendsNothing = true});
  base::Clock::time_point start;
  {
    ConnectManager2 manager(events_);
    for (int i = 0; i < 4; ++i)
      manager.Connect(GetAddress(silentCamera), "admin:pw", manager.CreateConnector());
    while (silentCamera.CountLinks() < 4) std::this_thread::sleep_for(milliseconds(1));
    start = base::Clock::now();
  }
  EXPECT_LT(base::Clock::now() - start, std::chrono::seconds(8));
}

TEST_F(Device, TwoWindowsShowDifferentStreams) {
  BubbleCamera camera;
  const long otherConn = manager_.CreateConnector();
  for (const long conn : {conn_, otherConn}) {
    manager_.Connect(GetAddress(camera), "admin:pw", conn);
    manager_.OpenChannel(conn == otherConn, 0, conn == otherConn, conn);
  }
  ASSERT_TRUE(events_.WaitForPicture(0, 320));
  ASSERT_TRUE(events_.WaitForPicture(1, 160));
  manager_.CloseChannel(conn_);
  ASSERT_TRUE(events_.WaitFor("status 14"));
  const size_t before = events_.ShownPictures().size();
  ASSERT_TRUE(events_.WaitForPictures(before + 10));
  EXPECT_EQ(events_.ShownPictures().back().window, 1);
}

TEST_F(Device, RecordingHasEveryPictureAndTheSound) {
  BubbleCamera camera({.liveSpeed = 5});
  const std::string path = folder_ + "/live.mov";
  manager_.Connect(GetAddress(camera), "admin:pw", conn_);
  manager_.OpenChannel(0, 0, 0, conn_);
  ASSERT_TRUE(events_.WaitForPictures(1));
  manager_.StartRecord(path, conn_);
  ASSERT_TRUE(events_.WaitForPictures(150));
  manager_.StopRecord(conn_);
  manager_.Disconnect(conn_);
  ASSERT_TRUE(events_.WaitFor("status 9"));

  const std::vector<int> numbers = ReadFrameNumbers(path);
  EXPECT_GT(numbers.size(), 100);
  EXPECT_TRUE(AreConsecutive(numbers));
  const std::vector<int16_t> sound = ReadSound(path);
  EXPECT_GT(test_support::ToneShare(sound.data(), sound.size(), 8000, 440), 0.9);
}

class Recorder : public Device {
 protected:
  static constexpr int kStart = 1'700'000'000;
  static constexpr int kSeconds = 6;

  Recorder() { manager_.Connect(GetAddress(camera_), "admin:pw", conn_); }

  BubbleCamera camera_{{.recordings = {{.start = kStart, .end = kStart + kSeconds},
                                       {.start = kStart + 100, .end = kStart + 200}},
                        .replaySpeed = 0}};
};

TEST_F(Recorder, ListsItsRecordings) {
  manager_.SearchRec(kStart, kStart + 3600, 0, conn_);
  ASSERT_TRUE(events_.WaitFor("recordings end"));
  EXPECT_THAT(events_.Texts(), Contains("recording 1700000000 to 1700000006 type 1"));
  EXPECT_THAT(events_.Texts(), Contains("recording 1700000100 to 1700000200 type 1"));
}

// The events with the found recordings don't say to which search they belong. So the results must
// arrive in the same order as the page's requests. A recording that continues over midnight is
// listed only once.
TEST_F(Device, RecordingListsAreCompleteAndInOrder) {
  constexpr int kMidnight = 1'700'006'400;
  constexpr int kDay = 24 * 3600;
  BubbleCamera camera(
      {.channels = {test_devices::GetTestStreams(), test_devices::GetTestStreams()},
       .recordings = {{.channel = 0, .start = kMidnight - 10, .end = kMidnight + 20},
                      {.channel = 1, .start = kMidnight - 5, .end = kMidnight},
                      {.channel = 0, .start = kMidnight + kDay, .end = kMidnight + kDay + 1}}});
  manager_.Connect(GetAddress(camera), "admin:pw", conn_);
  for (const auto& [channel, daysBefore] : {std::pair(0, 40), {1, 1}, {0, 1}}) {
    manager_.SearchRec(kMidnight - daysBefore * kDay, kMidnight + 2 * kDay, channel, conn_);
  }
  ASSERT_TRUE(events_.WaitFor("recordings end", 3));
  std::vector<std::string> lists = events_.Texts();
  std::erase_if(lists, [](const std::string& text) { return !text.starts_with("recording"); });
  const std::string firstRecording = "recording 1700006390 to 1700006420 type 1";
  const std::string laterRecording = "recording 1700092800 to 1700092801 type 1";
  EXPECT_THAT(lists, ElementsAre(firstRecording, laterRecording, "recordings end",
                                 "recording 1700006395 to 1700006400 type 1", "recordings end",
                                 firstRecording, laterRecording, "recordings end"));
}

// The recorder searches each day separately. On this slow line, ten days take half a second.
TEST_F(Recorder, HandlesOtherRequestsDuringALongSearch) {
  constexpr int kYear = 365 * 24 * 3600;
  test_devices::DelayedLine line(camera_.port(), milliseconds(25));
  const auto countSearchedDays = [&] {
    const auto requests = camera_.GetRequests();
    return std::ranges::count_if(requests, [](const std::string& request) {
      return request.find("recsearch") != request.npos;
    });
  };
  manager_.Connect("127.0.0.1:" + std::to_string(line.port()), "admin:pw", conn_);
  manager_.SearchRec(kStart - kYear, kStart, 0, conn_);
  ASSERT_TRUE(camera_.WaitForRequest("recsearch"));
  auto searchedDays = countSearchedDays();
  manager_.PtzCtrl(2, 0, conn_);
  ASSERT_TRUE(camera_.WaitForRequest("ptz"));
  EXPECT_LT(countSearchedDays(), searchedDays + 10);
  searchedDays = countSearchedDays();
  manager_.StartPlayback(kStart, kStart + kSeconds, 0, 2, conn_);
  ASSERT_TRUE(camera_.WaitForRequest("replay"));
  EXPECT_LT(countSearchedDays(), searchedDays + 10);
}

TEST_F(Recorder, PlaysAtNormalSpeed) {
  manager_.StartPlayback(kStart, kStart + kSeconds, 0, 2, conn_);
  ASSERT_TRUE(events_.WaitForPictures(50));
  const auto pictures = events_.ShownPictures();
  EXPECT_GT(pictures[49].time - pictures[0].time, milliseconds(1500));
  EXPECT_TRUE(AreConsecutive(ShownNumbers()));
  EXPECT_TRUE(events_.WaitFor("time 0 1700000001"));
  manager_.StopPlayback(conn_);
  EXPECT_TRUE(events_.WaitFor("status 14 code 0 window 2"));
}

TEST_F(Recorder, DownloadIsComplete) {
  const std::string path = folder_ + "/download.mov";
  manager_.DownloadStartPlayback(kStart, kStart + kSeconds, 0, conn_);
  manager_.StartRecord(path, conn_);
  ASSERT_TRUE(events_.WaitFor("29401"));
  manager_.StopRecord(conn_);
  manager_.Disconnect(conn_);
  ASSERT_TRUE(events_.WaitFor("status 9"));
  const std::vector<int> numbers = ReadFrameNumbers(path);
  EXPECT_EQ(numbers.size(), kSeconds * 25);
  EXPECT_TRUE(AreConsecutive(numbers));
}

TEST_F(Device, AnswersDataAndMovesTheCamera) {
  BubbleCamera camera({.dataAnswer = "{\"ok\":1}"});
  manager_.Connect(GetAddress(camera), "admin:pw", conn_);
  manager_.SendData("{\"ask\":1}", conn_);
  EXPECT_TRUE(events_.WaitFor("data {\"ok\":1}"));
  manager_.PtzCtrl(2, 0, conn_);
  EXPECT_TRUE(camera.WaitForRequest("ptz channel=0 command=0 start=1"));
}

// The answer is longer than what a network delivers at once.
TEST_F(Device, LongAnswersAreComplete) {
  const std::string answer = "{\"text\":\"" + std::string(300'000, '}') + "\"}";
  BubbleCamera camera({.dataAnswer = answer});
  manager_.Connect(GetAddress(camera), "admin:pw", conn_);
  manager_.SendData("{\"ask\":1}", conn_);
  ASSERT_TRUE(events_.WaitFor("data {"));
  EXPECT_TRUE(events_.Texts().back() == "data " + answer);
}

}  // namespace
