// Tests record search and playback with each simulated camera, and with a protocol that has its own
// commands for them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <future>
#include <mutex>
#include <thread>

#include "application.h"
#include "base/bytes.h"
#include "device_link/api/playback.h"
#include "device_link/api/record_search.h"
#include "device_link/api/session_registry.h"
#include "idle_protocol.h"
#include "slow_application.h"
#include "test_devices/camera.h"

namespace device_link {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr int kStart = 1'700'000'000;  // 2023-11-14 22:13:20 UTC
constexpr int kAnyType = 15;

std::vector<test_devices::Recording> MinuteRecordings(int count) {
  std::vector<test_devices::Recording> recordings;
  for (int i = 0; i < count; ++i) {
    recordings.push_back({.type = 2, .start = kStart + 60 * i, .end = kStart + 60 * i + 50});
  }
  return recordings;
}

// Records the frames of a playback.
class Screen {
 public:
  struct Frame {
    int type;
    std::string data;
    int width, height;
    std::string codec;
    int sampleRate, sampleWidth, channels;
    uint64_t timeMs;
    unsigned int timeSec;
  };

  static void Show(void* data, int size, int frameType, int width, int height, const char* codec,
                   int sampleRate, int sampleWidth, int channels, int, unsigned long long timeMs,
                   unsigned int timeSec, void* user) {
    auto& screen = *static_cast<Screen*>(user);
    const std::lock_guard lock(screen.mutex_);
    screen.frames_.push_back({frameType,
                              {static_cast<const char*>(data), static_cast<size_t>(size)},
                              width,
                              height,
                              codec,
                              sampleRate,
                              sampleWidth,
                              channels,
                              timeMs,
                              timeSec});
    screen.added_.notify_all();
  }

  std::vector<Frame> TakeFrames(size_t count) {
    std::unique_lock lock(mutex_);
    added_.wait_for(lock, std::chrono::seconds(30), [&] { return frames_.size() >= count; });
    return std::exchange(frames_, {});
  }

 private:
  std::mutex mutex_;
  std::condition_variable added_;
  std::vector<Frame> frames_;  // guarded by mutex_
};

template <class Camera>
class Records : public testing::Test {
 protected:
  void ConnectAndLogIn(test_devices::CameraOptions options) {
    options.channels = {test_devices::GetTestStreams()};
    options.password = "p&\"<w>";
    camera_ = std::make_unique<Camera>(options);
    constexpr bool kIsBehindRelay = std::is_same_v<Camera, test_devices::RelayCamera>;
    ASSERT_EQ(kIsBehindRelay ? connection_.ConnectThroughRelay(camera_->port())
                             : connection_.Connect(camera_->port()),
              0);
    ASSERT_EQ(ke_p2p_login(connection_, "admin", options.password.c_str()), 0);
  }

  PlaybackSearchTask* Search(std::string channels = std::string(1, '\0'), int start = kStart,
                             int end = kStart + 20'000) {
    return ke_p2p_rec_FindFileTaskStart(connection_, channels.data(),
                                        static_cast<int>(channels.size()), start, end, kAnyType);
  }
  unsigned long Play(int start, int end) {
    char channel = 0;
    return reinterpret_cast<unsigned long>(ke_p2p_rec_PlaybackStart(
        connection_, &channel, 1, start, end, kAnyType, Screen::Show, &screen_));
  }

  std::unique_ptr<Camera> camera_;
  Application application_;
  Screen screen_;
  Connection connection_;
};

using Cameras =
    testing::Types<test_devices::BubbleCamera, test_devices::SoupCamera, test_devices::RelayCamera>;
TYPED_TEST_SUITE(Records, Cameras);

// Tests for cameras that send recordings over a vcon.
template <class Camera>
class RecordsOverVcon : public Records<Camera> {};
using CamerasWithVcons = testing::Types<test_devices::BubbleCamera, test_devices::SoupCamera>;
TYPED_TEST_SUITE(RecordsOverVcon, CamerasWithVcons);

TYPED_TEST(Records, SearchReturnsRecordingsInPages) {
  this->ConnectAndLogIn({.recordings = MinuteRecordings(250)});
  for (int search = 0; search < 2; ++search) {
    PlaybackSearchTask* task = this->Search();
    ASSERT_TRUE(task);
    const auto handle = reinterpret_cast<unsigned long>(task);
    EXPECT_EQ(ke_p2p_rec_FindFileCount(handle), 250);
    int found = 0;
    for (const int count : {200, 50, 0, 0}) {
      const FileRecords* page = ke_p2p_rec_FindFileNext(handle);
      ASSERT_TRUE(page);
      ASSERT_EQ(page->count, count);
      for (int i = 0; i < count; ++i, ++found) {
        EXPECT_EQ(page->entry[i].ch, 0);
        EXPECT_EQ(page->entry[i].type, 2);
        EXPECT_EQ(page->entry[i].start, kStart + 60 * found);
        EXPECT_EQ(page->entry[i].end, kStart + 60 * found + 50);
      }
    }
    EXPECT_EQ(ke_p2p_rec_FindFileTaskClose(&task), 0);
    EXPECT_EQ(task, nullptr);
    EXPECT_EQ(ke_p2p_rec_FindFileTaskClose(&task), -1);
  }
}

TYPED_TEST(Records, SearchOverSeveralDaysReturnsOneList) {
  constexpr int kDay = 24 * 60 * 60;
  constexpr int kMidnight = kStart / kDay * kDay;
  constexpr int kRecordingLength = 1800;
  std::vector<test_devices::Recording> recordings;  // one of them continues past each midnight
  for (int start = kMidnight - kDay - kRecordingLength / 2; start < kMidnight + 5 * kDay;
       start += kRecordingLength) {
    recordings.push_back({.start = start, .end = start + kRecordingLength});
  }
  this->ConnectAndLogIn({.recordings = recordings});
  for (const int days : {1, 3}) {
    PlaybackSearchTask* task =
        this->Search(std::string(1, '\0'), kMidnight, kMidnight + days * kDay);
    ASSERT_TRUE(task);
    const auto handle = reinterpret_cast<unsigned long>(task);
    const int expected = days * kDay / kRecordingLength + 1;
    EXPECT_EQ(ke_p2p_rec_FindFileCount(handle), expected);
    const FileRecords* page = ke_p2p_rec_FindFileNext(handle);
    ASSERT_EQ(page->count, expected);
    for (int i = 0; i < expected; ++i) {
      EXPECT_EQ(page->entry[i].start, kMidnight - kRecordingLength / 2 + i * kRecordingLength);
    }
    ke_p2p_rec_FindFileTaskClose(&task);
  }
}

// On a large recorder, the first page of a day may contain only recordings of the previous day.
TYPED_TEST(RecordsOverVcon, SearchContinuesAfterAPageOfThePreviousDay) {
  constexpr int kDay = 24 * 60 * 60;
  constexpr int kMidnight = kStart / kDay * kDay;
  constexpr int kRecordingsOverMidnight = 250;
  std::vector<test_devices::Recording> recordings;
  for (int i = 0; i < kRecordingsOverMidnight; ++i) {
    recordings.push_back({.start = kMidnight - 600 + i, .end = kMidnight + 600});
  }
  recordings.push_back({.start = kMidnight + 3600, .end = kMidnight + 4200});
  this->ConnectAndLogIn({.recordings = recordings});
  PlaybackSearchTask* task = this->Search(std::string(1, '\0'), kMidnight - kDay, kMidnight + kDay);
  ASSERT_TRUE(task);
  EXPECT_EQ(ke_p2p_rec_FindFileCount(reinterpret_cast<unsigned long>(task)),
            kRecordingsOverMidnight + 1);
  ke_p2p_rec_FindFileTaskClose(&task);
}

TYPED_TEST(RecordsOverVcon, SearchRequestContainsChannelsTimeAndLogin) {
  this->ConnectAndLogIn({});
  PlaybackSearchTask* task = this->Search(std::string("\0\x21", 2), kStart, kStart + 600);
  ASSERT_TRUE(task);
  EXPECT_EQ(ke_p2p_rec_FindFileCount(reinterpret_cast<unsigned long>(task)), 0);
  EXPECT_EQ(ke_p2p_rec_FindFileNext(reinterpret_cast<unsigned long>(task))->count, 0);
  ke_p2p_rec_FindFileTaskClose(&task);
  EXPECT_THAT(
      this->camera_->GetRequests(),
      Contains(AllOf(
          StartsWith("POST /cgi-bin/gw.cgi HTTP/1.1\r\n"),
          HasSubstr(
              R"(<recsearch usr="admin" pwd="p&amp;&quot;&lt;w&gt;" channels="1" channelsext1="2"  )"
              R"(types="15" date="2023-11-14" begin="22:13:20" end="22:23:20" session_index="0" )"
              R"(session_count="200" />)"))));
  EXPECT_EQ(this->Search("\xFF"), nullptr);
}

// After the second connect, the application hasn't logged in again yet.
TYPED_TEST(RecordsOverVcon, SearchWorksAfterASecondConnect) {
  this->ConnectAndLogIn({.recordings = MinuteRecordings(3)});
  ASSERT_EQ(this->connection_.Connect(this->camera_->port()), 0);
  PlaybackSearchTask* task = this->Search();
  ASSERT_TRUE(task);
  EXPECT_EQ(ke_p2p_rec_FindFileCount(reinterpret_cast<unsigned long>(task)), 3);
  ke_p2p_rec_FindFileTaskClose(&task);
}

TYPED_TEST(Records, PlaybackDeliversTheRecordedFrames) {
  this->ConnectAndLogIn({.recordings = MinuteRecordings(1), .replaySpeed = 0});
  const test_devices::Clip& clip = *this->camera_->options().channels[0][0];
  ASSERT_TRUE(this->Play(kStart, kStart + 2));
  const size_t soundSize = 2 * clip.sound.size();  // the sound of the clip repeats every second
  size_t pictures = 0;
  size_t sounds = 0;
  for (const Screen::Frame& frame : this->screen_.TakeFrames(clip.frames.size() + soundSize + 1)) {
    if (frame.type == 0) {
      const auto& sent = clip.sound[sounds++ % clip.sound.size()].data;
      EXPECT_EQ(frame.data, std::string(sent.begin(), sent.end()));
      EXPECT_EQ(frame.codec, "G711A");
      EXPECT_EQ(frame.sampleRate, 8000);
      EXPECT_EQ(frame.sampleWidth, 16);
      EXPECT_EQ(frame.channels, 1);
    } else if (pictures < clip.frames.size()) {
      const auto& sent = clip.frames[pictures];
      EXPECT_EQ(frame.type, sent.key ? 1 : 2);
      EXPECT_EQ(frame.data, std::string(sent.data.begin(), sent.data.end()));
      EXPECT_EQ(frame.codec, "H264");
      EXPECT_EQ(frame.width, 320);
      EXPECT_EQ(frame.height, 240);
      EXPECT_EQ(frame.timeMs, kStart * 1000ull + 40 * pictures);
      EXPECT_EQ(frame.timeSec, kStart + 40 * pictures / 1000);
      ++pictures;
    } else {
      EXPECT_EQ(frame.data, std::string("\0\0\0\1\0\0\0\0", 8));  // marks the end of the recording
    }
  }
  EXPECT_EQ(pictures, clip.frames.size());
  EXPECT_EQ(sounds, soundSize);
}

TYPED_TEST(RecordsOverVcon, PlaybackCanBePausedContinuedMovedAndStopped) {
  this->ConnectAndLogIn({.recordings = MinuteRecordings(10)});
  const unsigned long playback = this->Play(kStart, kStart + 50);
  ASSERT_TRUE(playback);
  EXPECT_FALSE(this->Play(kStart, kStart + 50));  // there can be only one playback
  EXPECT_FALSE(this->screen_.TakeFrames(5).empty());

  EXPECT_EQ(ke_p2p_rec_PlaybackContinue(playback), -1);
  EXPECT_EQ(ke_p2p_rec_PlaybackPause(playback), 0);
  EXPECT_EQ(ke_p2p_rec_PlaybackPause(playback), -1);
  EXPECT_EQ(ke_p2p_rec_PlaybackContinue(playback), 0);
  EXPECT_EQ(ke_p2p_rec_PlaybackSeek(playback, kStart + 60, kStart + 110, kAnyType), 0);
  EXPECT_EQ(ke_p2p_rec_PlaybackPause(playback), 0);
  EXPECT_EQ(ke_p2p_rec_PlaybackSeek(playback, kStart + 120, kStart + 170, kAnyType), 0);
  while (this->screen_.TakeFrames(1).back().timeSec < kStart + 120) {
  }
  EXPECT_EQ(ke_p2p_rec_PlaybackStop(playback), 0);
  EXPECT_EQ(ke_p2p_rec_PlaybackStop(playback), -1);
  this->screen_.TakeFrames(0);
  EXPECT_TRUE(this->camera_->WaitForRequest("stop replay", 2));

  std::vector<std::string> requests;
  for (const std::string& request : this->camera_->GetRequests()) {
    if (request.find("replay") < 10) requests.push_back(request);
  }
  const std::string replay = "replay channels=0 type=15 start=17000000";
  EXPECT_THAT(requests, ElementsAre(replay + "00 end=1700000050", "pause replay", "continue replay",
                                    "stop replay", replay + "60 end=1700000110", "pause replay",
                                    "replay channels=0 type=15 start=1700000120 end=1700000170",
                                    "stop replay"));
  EXPECT_TRUE(this->screen_.TakeFrames(0).empty());
  EXPECT_TRUE(this->Play(kStart, kStart + 50));  // this playback is closed with the connection
}

TYPED_TEST(RecordsOverVcon, PlaybackFailsForAnUnknownProtocolVersion) {
  this->ConnectAndLogIn({.recordings = MinuteRecordings(1), .bubbleVersion = "2.0"});
  EXPECT_FALSE(this->Play(kStart, kStart + 50));
  EXPECT_FALSE(this->Play(kStart, kStart));
}

// A protocol that has its own commands for record search and playback.
class RecorderProtocol final : public IdleProtocol {
 public:
  explicit RecorderProtocol(ProtocolSink& sink) : IdleProtocol("websocket"), sink_(sink) {}

  int FetchRecLists(const RecordRange&) override {
    std::string list;
    for (int i = 0; i < 450; ++i) list += "<s>" + std::to_string(i) + "|0|3|4|100|200</s>";
    sink_.OnFetchRecLists(list, 450);
    return 0;
  }
  int ControlPlayback(const char* command, const RecordRange& range) override {
    commands += command + std::to_string(range.start) + " ";
    const uint8_t byte = 'f';
    sink_.OnReplayData({.data = {&byte, 1}, .type = 1, .timeMs = 5000, .codec = "H264"});
    return 0;
  }

  std::string commands;

 private:
  ProtocolSink& sink_;
};

template <class ProtocolType>
class ClientWithProtocol final : public DeviceClient {
 public:
  explicit ClientWithProtocol(ProtocolSink& sink)
      : protocol(std::make_shared<ProtocolType>(sink)) {}
  int Connect(const std::string&, const std::string&, uint16_t) override { return 0; }
  void BeginClose() override {}
  void Close() override {}
  std::shared_ptr<Protocol> GetConnectedProtocol() override { return protocol; }
  void SetTcptServer(const std::string&, uint16_t) override {}

  const std::shared_ptr<ProtocolType> protocol;
};
using RecorderClient = ClientWithProtocol<RecorderProtocol>;

TEST(RecordsByProtocol, SearchAndPlaybackUseTheCommandsOfTheProtocol) {
  struct : SessionEvents {
  } events;
  const auto session = P2PSession::Create(
      events, [](ClientSink& sink) { return std::make_unique<RecorderClient>(sink); });
  session->Connect("", "device", 80);
  PlaybackSearchTask task(session, {});
  ASSERT_TRUE(task.FetchAllRecords());
  EXPECT_EQ(task.recordCount(), 450);
  for (const int count : {200, 200, 50, 0}) EXPECT_EQ(task.NextPage()->count, count);

  Screen screen;
  const auto playback = std::make_shared<_tagPlaybackHandle>(*session, RecordRange{.start = 1},
                                                             Screen::Show, &screen);
  ASSERT_TRUE(playback->StartPlaying(false));
  EXPECT_EQ(playback->PausePlayback(), 0);
  EXPECT_EQ(playback->Continue(), 0);
  EXPECT_EQ(playback->SeekToRange(2, 3, 0), 0);
  const auto frames = screen.TakeFrames(3);
  playback->Stop();
  EXPECT_EQ(static_cast<RecorderClient&>(session->client()).protocol->commands,
            "play1 pause1 continue1 seek2 stop2 ");
  ASSERT_EQ(frames.size(), 3u);
  EXPECT_TRUE(screen.TakeFrames(0).empty())
      << "no frame arrives while the playback is paused or stopped";
  EXPECT_EQ(frames[0].timeSec, 5u);
  session->Close();
}

// Answers each search after 100 ms with one recording of the requested type.
class SlowRecorder final : public IdleProtocol {
 public:
  explicit SlowRecorder(ProtocolSink& sink) : IdleProtocol("websocket"), sink_(sink) {}

  int FetchRecLists(const RecordRange& range) override {
    const std::lock_guard lock(mutex_);
    answers_.push_back(std::async(std::launch::async, [this, type = range.type] {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      sink_.OnFetchRecLists("<s>1|0|3|" + std::to_string(type) + "|100|200</s>", 1);
    }));
    return 0;
  }

 private:
  ProtocolSink& sink_;
  std::mutex mutex_;
  std::vector<std::future<void>> answers_;  // guarded by mutex_
};

TEST(RecordsByProtocol, SimultaneousSearchesGetTheirOwnAnswers) {
  struct : SessionEvents {
  } events;
  const auto session = P2PSession::Create(events, [](ClientSink& sink) {
    return std::make_unique<ClientWithProtocol<SlowRecorder>>(sink);
  });
  session->Connect("", "device", 80);
  std::vector<std::future<int>> types;
  for (int type = 0; type < 4; ++type) {
    types.push_back(std::async(std::launch::async, [&session, type] {
      PlaybackSearchTask task(session, {.type = type});
      const FileRecords* page = task.FetchAllRecords() ? task.NextPage() : nullptr;
      return page && page->count == 1 ? page->entry[0].type : -1;
    }));
  }
  for (int type = 0; type < 4; ++type) EXPECT_EQ(types[type].get(), type);
  session->Close();
}

class SilentRecorder final : public IdleProtocol {
 public:
  explicit SilentRecorder(ProtocolSink&) : IdleProtocol("websocket") {}
  int FetchRecLists(const RecordRange&) override { return 0; }
};

// This test takes 20 s, because that is the timeout for the device's answer.
TEST(RecordsByProtocol, SearchTimesOutIfTheDeviceDoesNotAnswer) {
  struct : SessionEvents {
  } events;
  const auto session = P2PSession::Create(events, [](ClientSink& sink) {
    return std::make_unique<ClientWithProtocol<SilentRecorder>>(sink);
  });
  session->Connect("", "device", 80);
  PlaybackSearchTask task(session, {});
  EXPECT_TRUE(task.FetchAllRecords());
  EXPECT_EQ(task.recordCount(), -1);
  EXPECT_EQ(task.NextPage()->count, 0);
  session->Close();
}

// A device that sends the same answer to all requests, except for those that it refuses.
class AnsweringProtocol final : public IdleProtocol {
 public:
  explicit AnsweringProtocol(ProtocolSink& sink) : IdleProtocol("bubble"), sink_(sink) {}

  int VconCreate(int, const std::string&) override { return 0; }
  int VconDestroy(int) override { return 0; }
  int VconSend(int vcon, std::span<const uint8_t> request) override {
    const bool isRefused = !refusedRequest.empty() &&
                           base::AsText(request).find(refusedRequest) != std::string_view::npos;
    sink_.OnVconRecv(vcon, base::AsBytes(isRefused ? kRefusal : answer));
    return 0;
  }

  static constexpr std::string_view kRefusal = "HTTP/1.1 404 Not Found\r\n\r\n";
  std::string_view answer, refusedRequest;

 private:
  ProtocolSink& sink_;
};

TEST(RecordSearch, EndsAfterEveryKindOfAnswer) {
  const struct {
    const char* answer;
    int recordCount, recordsOnPage;
  } kCases[] = {
      {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n<kemu><recsearch session_index=\"0\" "
       "session_count=\"1\" session_total=\"1\"><s>1|2|3|4|100|200</s></recsearch></kemu>",
       1, 1},
      {"HTTP/1.1 200 OK\r\n\r\n<kemu><s>1|2|3|4|100|200</s></kemu>", 0, 1},
      {"HTTP/1.1 200 OK\r\nContent-Length: 16\r\n\r\n<kemu error=\"1\"/>", 0, 0},
      {AnsweringProtocol::kRefusal.data(), -1, 0},
  };
  struct : SessionEvents {
  } events;
  const auto session = P2PSession::Create(events, [](ClientSink& sink) {
    return std::make_unique<ClientWithProtocol<AnsweringProtocol>>(sink);
  });
  session->Connect("", "device", 80);
  const auto start = base::Clock::now();
  for (const auto& testCase : kCases) {
    static_cast<ClientWithProtocol<AnsweringProtocol>&>(session->client()).protocol->answer =
        testCase.answer;
    PlaybackSearchTask task(session, {});
    EXPECT_TRUE(task.FetchAllRecords());
    EXPECT_EQ(task.recordCount(), testCase.recordCount) << testCase.answer;
    EXPECT_EQ(task.NextPage()->count, testCase.recordsOnPage) << testCase.answer;
  }
  EXPECT_LT(base::Clock::now() - start, std::chrono::seconds(15));  // less than a single timeout
  session->Close();
}

// The connection is lost during a search. The application connects again, first to the same device
// and later to another one, without logging in.
TEST(RecordSearch, SendsThePasswordOnlyToTheSameDevice) {
  constexpr int kDay = 24 * 60 * 60;
  test_devices::BubbleCamera camera;
  test_devices::BubbleCamera otherCamera;
  Application application;
  Connection connection;
  ASSERT_EQ(connection.Connect(camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  const auto session = FindSession(connection, "test");
  const RecordRange range{
      .channels = {0}, .start = kStart, .end = kStart + 3 * kDay, .type = kAnyType};
  PlaybackSearchTask runningSearch(session, range);
  EXPECT_TRUE(runningSearch.FetchRecordsOfNextDay());

  camera.DropLinks();
  ASSERT_TRUE(application.WaitForEvent("disconnect 5"));
  ASSERT_EQ(connection.Connect(camera.port()), 0);
  EXPECT_TRUE(runningSearch.FetchRecordsOfNextDay());
  EXPECT_TRUE(camera.WaitForRequest(R"(<recsearch usr="admin" pwd="pw")", 2));

  camera.DropLinks();
  ASSERT_TRUE(application.WaitForEvent("disconnect 5", 2));
  ASSERT_EQ(connection.Connect(otherCamera.port()), 0);
  EXPECT_TRUE(runningSearch.FetchRecordsOfNextDay());
  PlaybackSearchTask(session, range).FetchRecordsOfNextDay();
  EXPECT_TRUE(otherCamera.WaitForRequest(R"(<recsearch usr="" pwd="")"));
  EXPECT_THAT(otherCamera.GetRequests(), Not(Contains(HasSubstr("admin"))));
}

// This is enough for 128 cameras that store a file every minute.
TEST(RecordSearch, AcceptsAtMost200000RecordingsADay) {
  constexpr int kDay = 24 * 60 * 60;
  struct : SessionEvents {
  } events;
  const auto session = P2PSession::Create(events, [](ClientSink& sink) {
    return std::make_unique<ClientWithProtocol<AnsweringProtocol>>(sink);
  });
  session->Connect("", "device", 80);
  std::string answer = "HTTP/1.1 200 OK\r\n\r\n<kemu><recsearch session_total=\"2000000000\">";
  for (int i = 0; i < 2000; ++i) answer += "<s>1|2|3|4|200000|200060</s>";
  answer += "</recsearch></kemu>";
  static_cast<ClientWithProtocol<AnsweringProtocol>&>(session->client()).protocol->answer = answer;
  PlaybackSearchTask task(session, {.start = 0, .end = 2 * kDay});
  RunWithTimeout(std::chrono::seconds(60), "a search", [&] { task.FetchAllRecords(); });
  EXPECT_EQ(task.recordCount(), 400'000);
  session->Close();
}

TEST(RecordSearch, ContinuesAfterADayWithoutAList) {
  struct : SessionEvents {
  } events;
  const auto session = P2PSession::Create(events, [](ClientSink& sink) {
    return std::make_unique<ClientWithProtocol<AnsweringProtocol>>(sink);
  });
  session->Connect("", "device", 80);
  auto& device = *static_cast<ClientWithProtocol<AnsweringProtocol>&>(session->client()).protocol;
  device.refusedRequest = "date=\"1970-01-01\"";
  device.answer =
      "HTTP/1.1 200 OK\r\n\r\n<kemu><recsearch session_total=\"1\"><s>1|2|3|4|90000|90060</s>"
      "</recsearch></kemu>";
  PlaybackSearchTask task(session, {.start = 0, .end = 100'000});
  EXPECT_TRUE(task.FetchAllRecords());
  EXPECT_EQ(task.recordCount(), 1);
  EXPECT_EQ(task.NextPage()->count, 1);
  session->Close();
}

// The device sends frames faster than the application handles them. A long queue would delay later
// frames.
TEST(RecordSearch, KeepsTheFrameQueueShortIfItHasItsOwnConnection) {
  constexpr int kTenDays = 10 * 24 * 60 * 60;
  constexpr int kShortQueue = 50;
  struct : SessionEvents {
  } events;
  test_devices::BubbleCamera camera;
  const auto session = P2PSession::Create(events);
  ASSERT_EQ(session->Connect("", "127.0.0.1", camera.port()), 0);
  ASSERT_EQ(session->Login("admin", "pw"), 0);
  // Simulate a slow connection.
  camera.SetFaults({.chunks = {.size = 64, .pause = std::chrono::milliseconds(50)}});

  {
    const SlowApplication application(
        [&](auto data, auto callback) { session->PostCallback(data, std::move(callback)); });
    PlaybackSearchTask task(
        session, {.channels = {0}, .start = kStart - kTenDays, .end = kStart, .type = kAnyType});
    EXPECT_TRUE(task.FetchAllRecords());
    EXPECT_LT(application.queuedFrameCount(), kShortQueue);
  }
  session->Close();
}

}  // namespace
}  // namespace device_link
