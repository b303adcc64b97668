// Tests the functions of device_client.h.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "device_client.h"
#include "test_devices/camera.h"
#include "test_devices/tcp_server.h"

namespace {

using testing::ElementsAre;

struct ClientDeleter {
  void operator()(IClient* client) const { DestroyClient(client); }
};

class Sink final : public IClientSink {
 public:
  std::vector<std::pair<int, int>> WaitForStatus(int status) {
    std::unique_lock lock(mutex_);
    const auto hasStatus = [&] {
      return std::ranges::any_of(statuses_,
                                 [&](const auto& entry) { return entry.first == status; });
    };
    EXPECT_TRUE(added_.wait_for(lock, std::chrono::seconds(30), hasStatus)) << status;
    return std::exchange(statuses_, {});
  }
  std::string WaitForVideoFormat() { return WaitForText(videoFormat_); }
  std::string WaitForRecordingList() { return WaitForText(recordingList_); }
  std::string WaitForUnknownFrameCodec() { return WaitForText(unknownFrameCodec_); }
  // These functions return the properties of the first video frame and the first sound frame of a
  // playback.
  std::string WaitForReplayedPicture() { return WaitForText(replayed_[true]); }
  std::string WaitForReplayedSound() { return WaitForText(replayed_[false]); }

 private:
  std::string WaitForText(const std::string& text) {
    std::unique_lock lock(mutex_);
    EXPECT_TRUE(added_.wait_for(lock, std::chrono::seconds(30), [&] { return !text.empty(); }));
    return text;
  }
  void OnConnectStatusChange(int status, int argument) override {
    // This status is always reported, because the tests connect without an id.
    if (status == IClient::STATUS_CLOUD_ADDR_FAILED) return;
    const std::lock_guard lock(mutex_);
    statuses_.emplace_back(status, argument);
    added_.notify_all();
  }
  void OnStreamEx(void*, unsigned int, unsigned int type, unsigned long long, unsigned int width,
                  unsigned int, char* videoCodec, unsigned int, unsigned int, unsigned int,
                  char*) override {
    const std::lock_guard lock(mutex_);
    if (type > 2) unknownFrameCodec_ = videoCodec ? videoCodec : "no codec";
    if (videoCodec) videoFormat_ = videoCodec + (" " + std::to_string(width));
    added_.notify_all();
  }
  void OnFetchRecLists(const char* text, int total) override {
    const std::lock_guard lock(mutex_);
    recordingList_ = std::to_string(total) + " " + text;
    added_.notify_all();
  }
  void OnReplayData(unsigned int, void*, unsigned int, int type, unsigned long long, const char*,
                    int width, int height, int frameRate, int sampleRate, int sampleWidth,
                    int channels, float ratio) override {
    std::ostringstream numbers;
    for (const int number : {width, height, frameRate, sampleRate, sampleWidth, channels}) {
      numbers << number << " ";
    }
    numbers << ratio;
    const std::lock_guard lock(mutex_);
    if (std::string& properties = replayed_[type != 0]; properties.empty())
      properties = numbers.str();
    added_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable added_;
  // Guarded by mutex_:
  std::vector<std::pair<int, int>> statuses_;
  std::string videoFormat_;  // codec and width
  std::string recordingList_;
  std::string unknownFrameCodec_;  // codec of the last frame whose type isn't sound or video
  std::string replayed_[2];        // sound, pictures
};

class DeviceClient : public testing::Test {
 protected:
  DeviceClient() { client_->setSink(&sink_); }

  int Connect(uint16_t port) {
    char host[] = "127.0.0.1";
    return client_->Connect(host, nullptr, port);
  }
  void Close() {
    client_->Close();
    sink_.WaitForStatus(IClient::STATUS_DISCONNECT_SUCCESS);
  }

  Sink sink_;
  const std::unique_ptr<IClient, ClientDeleter> client_{CreateClient(0)};
};

using Status = std::pair<int, int>;

TEST_F(DeviceClient, ReportsEachStatusOfAConnection) {
  auto camera = std::make_unique<test_devices::BubbleCamera>();
  EXPECT_EQ(client_->GetConnectStatus(), 2);
  EXPECT_EQ(Connect(camera->port()), 0);
  EXPECT_THAT(sink_.WaitForStatus(IClient::STATUS_CONNECT_DONE),
              ElementsAre(Status(0, 0), Status(1, 0), Status(3, 0)));
  EXPECT_EQ(client_->GetConnectStatus(), 0);
  EXPECT_STREQ(client_->ProtoName(), "bubble");
  Connect(camera->port());
  EXPECT_THAT(sink_.WaitForStatus(1), ElementsAre(Status(1, -1)));

  char user[] = "admin";
  char password[] = "pw";
  EXPECT_EQ(client_->CheckUser(user, password), 0);
  EXPECT_EQ(client_->OpenChannel(0, 0), 0);
  EXPECT_EQ(sink_.WaitForVideoFormat(), "H264 320");
  IClient::_tagStreamDes streams{};
  EXPECT_EQ(client_->getStreamDes(streams), 0);
  EXPECT_GT(streams.count, 0u);
  EXPECT_STREQ(streams.streams[0].codec, "H264");

  // The device uses the numbers of PTZ_PRESET_GO and PTZ_PRESET_CLEAR the other way round.
  client_->ptzCtrl(0, IClient::PTZ_PRESET_GO, true, 7, 0);
  EXPECT_TRUE(camera->WaitForRequest("command=15"));

  camera.reset();
  EXPECT_THAT(sink_.WaitForStatus(7), ElementsAre(Status(7, 0)));
  EXPECT_EQ(client_->GetConnectStatus(), 2);
  EXPECT_EQ(client_->CheckUser(user, password), 3);
  EXPECT_STREQ(client_->ProtoName(), "BadProtoName");
  EXPECT_EQ(client_->Close(), 2);
  EXPECT_THAT(sink_.WaitForStatus(5), ElementsAre(Status(5, 0)));
}

TEST_F(DeviceClient, CloseStopsConnectingToAnUnresponsiveDevice) {
  const test_devices::TcpServer silentServer(0, [](test_devices::Link& link) {
    struct SilentSession final : test_devices::Session {
      explicit SilentSession(test_devices::Link& link) : Session(link) {}
      size_t ConsumeMessage(std::string_view received) override { return received.size(); }
    };
    return std::make_unique<SilentSession>(link);
  });
  EXPECT_EQ(Connect(silentServer.port()), 0);
  EXPECT_EQ(client_->GetConnectStatus(), 1);
  EXPECT_EQ(client_->Close(), 3);
  EXPECT_THAT(sink_.WaitForStatus(IClient::STATUS_DISCONNECT_SUCCESS),
              ElementsAre(Status(0, 0), Status(4, 0), Status(2, 0), Status(5, 0)));
  EXPECT_EQ(client_->GetConnectStatus(), 2);
}

TEST(DeviceClientSink, MayDestroyTheClosedClient) {
  struct DestroyingSink final : IClientSink {
    void OnConnectStatusChange(int status, int) override {
      if (status == IClient::STATUS_CONNECT_DONE) isConnected.set_value();
      if (status == IClient::STATUS_CLOSED_BY_PEER) client->Close();
      if (status != IClient::STATUS_DISCONNECT_SUCCESS) return;
      DestroyClient(client);
      isDestroyed.set_value();
    }
    IClient* const client = CreateClient(0);
    std::promise<void> isConnected, isDestroyed;
  };
  enum State { kNotConnected, kConnecting, kLost };
  for (const State state : {kNotConnected, kConnecting, kLost}) {
    test_devices::BubbleCamera camera;
    DestroyingSink sink;
    sink.client->setSink(&sink);
    char host[] = "127.0.0.1";
    if (state != kNotConnected) sink.client->Connect(host, nullptr, camera.port());
    if (state == kLost) {
      sink.isConnected.get_future().get();
      camera.DropLinks();
    } else {
      sink.client->Close();
    }
    sink.isDestroyed.get_future().get();
  }
}

TEST(DeviceClientSink, MayCloseAndReconnectTheClientWhileItConnects) {
  struct ReconnectingSink final : IClientSink {
    void OnConnectStatusChange(int status, int) override {
      if (status != IClient::STATUS_CONNECTING || isClosed) return;
      isClosed = true;
      client->Close();
      while (client->GetConnectStatus() != 2) std::this_thread::yield();
      client->Connect(host, nullptr, 9);
    }
    char host[10] = "127.0.0.1";
    bool isClosed = false;
    const std::unique_ptr<IClient, ClientDeleter> client{CreateClient(0)};
  } sink;
  sink.client->setSink(&sink);
  EXPECT_EQ(sink.client->Connect(sink.host, nullptr, 9), -1);
}

// An application may delete the previous sink as soon as setSink returns.
TEST(DeviceClientSink, IsNotCalledAfterItWasReplaced) {
  struct SlowSink final : IClientSink {
    void OnConnectStatusChange(int status, int) override {
      if (status == IClient::STATUS_CONNECT_DONE) isConnected.set_value();
    }
    void OnStream(void*, unsigned int, unsigned int, unsigned long long, unsigned int, unsigned int,
                  unsigned int, unsigned int, unsigned int, const char*) override {
      if (++frames == 1) isInCallback.set_value();
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
      ++handledFrames;
    }
    std::promise<void> isConnected, isInCallback;
    std::atomic<int> frames = 0, handledFrames = 0;
  } sink;
  const test_devices::SoupCamera camera;
  const std::unique_ptr<IClient, ClientDeleter> client(CreateClient(0));
  client->setSink(&sink);
  char host[] = "127.0.0.1", user[] = "admin", password[] = "pw";
  client->Connect(host, nullptr, camera.port());
  sink.isConnected.get_future().get();
  ASSERT_EQ(client->CheckUser(user, password), 0);
  client->OpenChannel(0, 0);
  sink.isInCallback.get_future().get();
  client->setSink(nullptr);
  const int frames = sink.frames;
  EXPECT_EQ(sink.handledFrames, frames);
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_EQ(sink.frames, frames);
}

TEST(DeviceClientSink, IsNotifiedOfTheConnectionBeforeItsLoss) {
  struct SlowSink final : IClientSink {
    void OnConnectStatusChange(int status, int) override {
      if (status == IClient::STATUS_CLOUD_ADDR_FAILED) return;
      if (status == IClient::STATUS_CONNECT_SUCCESS) {
        camera.DropLinks();
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
      }
      const std::lock_guard lock(mutex);
      statuses.push_back(status);
      if (statuses.size() == 4) hasAllStatuses.set_value();
    }
    test_devices::BubbleCamera camera;
    std::mutex mutex;
    std::vector<int> statuses;
    std::promise<void> hasAllStatuses;
  };
  SlowSink sink;
  const std::unique_ptr<IClient, ClientDeleter> client(CreateClient(0));
  client->setSink(&sink);
  char host[] = "127.0.0.1";
  client->Connect(host, nullptr, sink.camera.port());
  sink.hasAllStatuses.get_future().get();
  EXPECT_THAT(sink.statuses, ElementsAre(0, 1, 3, 7));
}

TEST_F(DeviceClient, MayBeDestroyedWhileItCloses) {
  const test_devices::BubbleCamera camera;
  char host[] = "127.0.0.1";
  for (int i = 0; i < 100; ++i) {
    const std::unique_ptr<IClient, ClientDeleter> client(CreateClient(0));
    client->Connect(host, nullptr, camera.port());
    client->Close();
  }
}

TEST_F(DeviceClient, LoginReportsThatTheDeviceHasDisconnected) {
  test_devices::SoupCamera camera;
  camera.SetFaults({.ignoresLogin = true});
  Connect(camera.port());
  sink_.WaitForStatus(IClient::STATUS_CONNECT_DONE);
  auto login = std::async(std::launch::async, [&] {
    char text[] = "admin";
    return client_->CheckUser(text, text);
  });
  EXPECT_TRUE(camera.WaitForRequest("<auth"));
  camera.DropLinks();
  EXPECT_EQ(login.get(), 2);
}

// An answer doesn't show which request it belongs to.
TEST_F(DeviceClient, SimultaneousRequestsGetTheirOwnAnswers) {
  test_devices::BubbleCamera bubble;
  test_devices::SoupCamera soup;
  for (const uint16_t port : {bubble.port(), soup.port()}) {
    const std::unique_ptr<IClient, ClientDeleter> client(CreateClient(0));
    client->setSink(&sink_);
    char host[] = "127.0.0.1";
    client->Connect(host, nullptr, port);
    sink_.WaitForStatus(IClient::STATUS_CONNECT_DONE);
    const auto logIn = [&](std::string password) {
      char user[] = "admin";
      return client->CheckUser(user, password.data());
    };
    for (int i = 0; i < 100; ++i) {
      auto wrongLogin = std::async(std::launch::async, logIn, "wrong");
      auto correctLogin = std::async(std::launch::async, logIn, "pw");
      ASSERT_EQ(wrongLogin.get(), 1) << client->ProtoName();
      ASSERT_EQ(correctLogin.get(), 0) << client->ProtoName();
    }
    if (port == bubble.port()) continue;  // the bubble protocol has no alarms
    ASSERT_EQ(logIn("pw"), 0);
    const auto pullAlarm = [&](long ticket) { return client->PullAlarmMsg("img", 0, ticket); };
    for (int i = 0; i < 100; ++i) {
      auto first = std::async(std::launch::async, pullAlarm, 1);
      auto second = std::async(std::launch::async, pullAlarm, 2);
      ASSERT_EQ(first.get() + second.get(), 0);
    }
    client->setSink(nullptr);
  }
}

TEST_F(DeviceClient, MotionDetectionStopsWhenTheConnectionIsLost) {
  test_devices::BubbleCamera camera;
  Connect(camera.port());
  sink_.WaitForStatus(IClient::STATUS_CONNECT_DONE);
  EXPECT_EQ(client_->startMotionDetection(), 0);
  constexpr char kMotionRequest[] = "motionDetection";
  EXPECT_TRUE(camera.WaitForRequest(kMotionRequest));
  EXPECT_TRUE(camera.WaitForRequest("Basic YWRtaW46\r\n")) << "admin without a password";
  camera.DropLinks();
  sink_.WaitForStatus(IClient::STATUS_CLOSED_BY_PEER);
  const auto isMotionRequest = [&](const std::string& request) {
    return request.find(kMotionRequest) != request.npos;
  };
  const auto requests = camera.GetRequests();
  const auto requestCount = std::ranges::count_if(requests, isMotionRequest);
  EXPECT_FALSE(camera.WaitForRequest(kMotionRequest, static_cast<int>(requestCount) + 1,
                                     std::chrono::seconds(2)));
}

TEST_F(DeviceClient, FramesOfUnknownTypesHaveNoCodec) {
  test_devices::SoupCamera camera;
  Connect(camera.port());
  sink_.WaitForStatus(IClient::STATUS_CONNECT_DONE);
  char user[] = "admin";
  char password[] = "pw";
  ASSERT_EQ(client_->CheckUser(user, password), 0);
  ASSERT_EQ(client_->OpenChannel(0, 0), 0);
  sink_.WaitForVideoFormat();
  camera.SendLiveFrame(7, "data");
  EXPECT_EQ(sink_.WaitForUnknownFrameCodec(), "no codec");

  EXPECT_EQ(client_->SendData(nullptr, 8), -1);
  EXPECT_EQ(client_->VconSend(client_->VconCreate("clock"), nullptr, 8), -1);
  Close();
}

TEST_F(DeviceClient, RecordingsArriveThroughARelay) {
  constexpr int kStart = 1'700'000'000;
  test_devices::RelayCamera camera({.recordings = {{.start = kStart, .end = kStart + 100}}});
  client_->SetTcptServer("127.0.0.1", camera.port());
  char id[] = "SIMDEV01";
  client_->Connect(nullptr, id, 0);
  sink_.WaitForStatus(IClient::STATUS_CONNECT_DONE);
  EXPECT_TRUE(client_->UsedWebsocket());
  char user[] = "admin";
  char password[] = "pw";
  ASSERT_EQ(client_->CheckUser(user, password), 0);

  char channel = 0;
  EXPECT_EQ(client_->FetchRecLists(&channel, 1, kStart, kStart + 100, 15, 0, 0), 0);
  EXPECT_THAT(sink_.WaitForRecordingList(), testing::StartsWith("1 <s>"));
  client_->Replay("play", &channel, 1, kStart, kStart + 100, 15);
  EXPECT_EQ(sink_.WaitForReplayedPicture(), "320 240 25 0 0 0 0");
  EXPECT_EQ(sink_.WaitForReplayedSound(), "0 0 0 8000 16 1 2");
  Close();
}

TEST_F(DeviceClient, ReturnsTheRelayServerThatWasSet) {
  EXPECT_EQ(CreateClient(1), nullptr);
  EXPECT_EQ(client_->SetTcptServer("relay.example", 81), 0);
  char host[14];
  unsigned short port = 0;
  EXPECT_EQ(client_->GetTcptServer(host, 13, &port), -1);
  EXPECT_EQ(client_->GetTcptServer(host, 14, &port), 0);
  EXPECT_STREQ(host, "relay.example");
  EXPECT_EQ(port, 81);
  EXPECT_STREQ(client_->ConnectStepStr("hole"), "HoleBegin");
}

}  // namespace
