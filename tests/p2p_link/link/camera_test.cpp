// A camera that a page connects by its id, over a real link.
#include <gtest/gtest.h>

#include <atomic>
#include <map>
#include <thread>

#include "base/settings.h"
#include "connection/manager.h"
#include "connection_test_support/event_log.h"
#include "link_test_support/link_session.h"
#include "p2p_link/vlnk.h"
#include "test_devices/link_device.h"
#include "test_devices/udp_peer.h"

namespace {

using namespace std::chrono_literals;
using test_devices::LinkClient;

class Camera {
 public:
  ~Camera() { stop_ = true; }

  // Tells the local network where the camera is.
  std::string SearchAnswer() const {
    const std::string port = std::to_string(device_.port());
    return "{\"sn\":\"MODEL_12345678\",\"ip\":\"127.0.0.1\",\"udpport\":" + port +
           ",\"tcpport\":" + port + "}";
  }
  void DropConnections() { device_.DropConnections(); }

 private:
  struct Peer final : test_devices::Link {
    Peer(test_devices::CameraState& state, LinkClient& client)
        : client(client), session(state, *this, false) {}

    void Send(std::string_view head, std::string_view payload) override {
      client.Send(std::string(head) + std::string(payload));
    }
    size_t Waiting() const override { return 0; }
    void Close() override {}

    LinkClient& client;
    test_devices::LinkSession session;
  };

  Peer& FindPeer(LinkClient& client) {
    auto& peer = peers_[client.session];
    if (!peer) peer = std::make_unique<Peer>(state_, client);
    return *peer;
  }

  test_devices::CameraState state_{{}, {}, {}};
  std::map<uint32_t, std::unique_ptr<Peer>> peers_;  // by the links' sessions
  test_devices::LinkDevice device_{[this](LinkClient& client, std::string_view message) {
    FindPeer(client).session.Receive(message);
  }};
  std::atomic<bool> stop_ = false;
  std::jthread clock_{[this] {
    while (!stop_) {
      device_.ForEach(
          [this](LinkClient& client) { FindPeer(client).session.OnTime(base::Clock::now()); });
      std::this_thread::sleep_for(10ms);
    }
  }};
};

// The sessions of devices outlive the connections.
struct SdkEnd : testing::Environment {
  void TearDown() override { vlnk_exit(); }
};
const auto* const sdkEnd = testing::AddGlobalTestEnvironment(new SdkEnd);

class LinkedCamera : public testing::TestWithParam<int> {};

INSTANTIATE_TEST_SUITE_P(Ways, LinkedCamera, testing::Values(0, 1),
                         [](const auto& info) { return info.param == 0 ? "Tcp" : "Udp"; });

TEST_P(LinkedCamera, ShowsWhatItSeesAndIsReportedWhenItIsLost) {
  Camera camera;
  test_devices::UdpPeer network([&](const std::string&) { return camera.SearchAnswer(); });
  base::Settings settings;
  settings.linkType = GetParam();
  settings.lanBroadcast = "127.0.0.1";
  settings.linkSearchPort = network.port();
  base::SetSettings(settings);

  EventLog events;
  ConnectManager2 manager(events);
  const long conn = manager.CreateConnector();
  manager.Connect("12345678", "admin:pw", conn);
  manager.OpenChannel(0, 0, 3, conn);
  ASSERT_TRUE(events.WaitForPictures(50));
  const auto pictures = events.Pictures();
  for (size_t i = 0; i < 50; ++i) EXPECT_EQ(pictures[i].frame, pictures[0].frame + int(i));

  camera.DropConnections();
  EXPECT_TRUE(events.WaitFor("status 8 code -11 window 3"));
}

}  // namespace
