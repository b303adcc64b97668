// The device client as applications use it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "device_client.h"
#include "test_devices/camera.h"
#include "test_devices/tcp_server.h"

namespace {

using testing::ElementsAre;

struct Destroy {
  void operator()(IClient* client) const { DestroyClient(client); }
};

class Sink final : public IClientSink {
 public:
  std::vector<std::pair<int, int>> WaitFor(int status) {
    std::unique_lock lock(mutex_);
    const auto isThere = [&] {
      return std::ranges::any_of(statuses_, [&](const auto& one) { return one.first == status; });
    };
    EXPECT_TRUE(added_.wait_for(lock, std::chrono::seconds(30), isThere)) << status;
    return std::exchange(statuses_, {});
  }
  std::string WaitForPicture() {
    std::unique_lock lock(mutex_);
    EXPECT_TRUE(added_.wait_for(lock, std::chrono::seconds(30), [&] { return !codec_.empty(); }));
    return codec_;
  }

 private:
  void OnConnectStatusChange(int status, int argument) override {
    if (status == IClient::STATUS_CLOUD_ADDR_FAILED) return;  // there is no id, at any time
    const std::lock_guard lock(mutex_);
    statuses_.emplace_back(status, argument);
    added_.notify_all();
  }
  void OnStreamEx(void*, unsigned int, unsigned int, unsigned long long, unsigned int width,
                  unsigned int, char* videoCodec, unsigned int, unsigned int, unsigned int,
                  char*) override {
    if (!videoCodec) return;
    const std::lock_guard lock(mutex_);
    codec_ = videoCodec + (" " + std::to_string(width));
    added_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable added_;
  // Guarded by mutex_:
  std::vector<std::pair<int, int>> statuses_;
  std::string codec_;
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
    sink_.WaitFor(IClient::STATUS_DISCONNECT_SUCCESS);
  }

  Sink sink_;
  const std::unique_ptr<IClient, Destroy> client_{CreateClient(0)};
};

using Status = std::pair<int, int>;

TEST_F(DeviceClient, TellsHowAConnectionGoes) {
  auto camera = std::make_unique<test_devices::BubbleCamera>();
  EXPECT_EQ(client_->GetConnectStatus(), 2);
  EXPECT_EQ(Connect(camera->port()), 0);
  EXPECT_THAT(sink_.WaitFor(IClient::STATUS_CONNECT_DONE),
              ElementsAre(Status(0, 0), Status(1, 0), Status(3, 0)));
  EXPECT_EQ(client_->GetConnectStatus(), 0);
  EXPECT_STREQ(client_->ProtoName(), "bubble");
  Connect(camera->port());
  EXPECT_THAT(sink_.WaitFor(1), ElementsAre(Status(1, -1)));

  char user[] = "admin";
  char password[] = "pw";
  EXPECT_EQ(client_->CheckUser(user, password), 0);
  EXPECT_EQ(client_->OpenChannel(0, 0), 0);
  EXPECT_EQ(sink_.WaitForPicture(), "H264 320");
  IClient::_tagStreamDes streams{};
  EXPECT_EQ(client_->getStreamDes(streams), 0);
  EXPECT_GT(streams.count, 0u);
  EXPECT_STREQ(streams.streams[0].codec, "H264");

  // The device's own numbers for these two are the other way round.
  client_->ptzCtrl(0, IClient::PTZ_PRESET_GO, true, 7, 0);
  EXPECT_TRUE(camera->WaitForRequest("command=15"));

  camera.reset();
  EXPECT_THAT(sink_.WaitFor(7), ElementsAre(Status(7, 0)));
  EXPECT_EQ(client_->GetConnectStatus(), 2);
  EXPECT_EQ(client_->CheckUser(user, password), 3);
  EXPECT_STREQ(client_->ProtoName(), "BadProtoName");
  EXPECT_EQ(client_->Close(), 2);
  EXPECT_THAT(sink_.WaitFor(5), ElementsAre(Status(5, 0)));
}

TEST_F(DeviceClient, CloseEndsAConnectToASilentDevice) {
  const test_devices::TcpServer silent(0, [](test_devices::Link& link) {
    struct Silence final : test_devices::Session {
      explicit Silence(test_devices::Link& link) : Session(link) {}
      size_t OnMessage(std::string_view received) override { return received.size(); }
    };
    return std::make_unique<Silence>(link);
  });
  EXPECT_EQ(Connect(silent.port()), 0);
  EXPECT_EQ(client_->GetConnectStatus(), 1);
  EXPECT_EQ(client_->Close(), 3);
  EXPECT_THAT(sink_.WaitFor(IClient::STATUS_DISCONNECT_SUCCESS),
              ElementsAre(Status(0, 0), Status(4, 0), Status(2, 0), Status(5, 0)));
  EXPECT_EQ(client_->GetConnectStatus(), 2);
}

TEST_F(DeviceClient, KeepsTheRelaysName) {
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
