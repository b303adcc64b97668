// Tests connections to cameras of the P2P link SDK, with the same functions that a web page uses.
#include <gmock/gmock.h>

#include "base/settings.h"
#include "connection/manager.h"
#include "connection_test_support/event_log.h"
#include "test_devices/link_camera.h"
#include "test_devices/udp_peer.h"

using testing::ElementsAre;

namespace {

// The tests connect with this bare id, while the search answer has it behind a "MODEL_" prefix.
// Both must use the same digits.
constexpr char kId[] = "12345678";

// How a test connects to the camera: "linkType" is the value of the setting with this name, and
// "library" is the device library that connects.
struct LinkVariant {
  const char* name;
  int linkType;
  connection::DeviceLibrary library;
};

// The camera is found by its id on the local network, which is this machine.
class LinkDevice : public testing::TestWithParam<LinkVariant> {
 protected:
  static constexpr int kStart = 1'700'000'000;

  // The members are initialized before this body runs, so the responder's port is known here. The
  // settings are in place before a test calls Connect.
  LinkDevice() {
    base::Settings settings;
    settings.lanBroadcast = "127.0.0.1";
    settings.linkSearchPort = searchResponder_.port();
    settings.linkType = GetParam().linkType;
    base::SetSettings(settings);
  }

  // Must be declared before port_, which asks it for its port. The responder's answer in turn uses
  // port_.
  test_devices::LinkCamera camera_{
      {.recordings = {{.start = kStart, .end = kStart + 6}}, .dataAnswer = "{\"ok\":1}"}};
  const std::string port_ = std::to_string(camera_.port());
  // Gives the same answer to whatever message arrives. UDP and TCP share one port number, so the
  // answer suits both link types.
  test_devices::UdpPeer searchResponder_{[this](const std::string&) {
    return std::string("{\"sn\":\"MODEL_") + kId +
           "\",\"ip\":\"127.0.0.1\",\"max_ch\":1,\"udpport\":" + port_ + ",\"tcpport\":" + port_ +
           "}";
  }};
  EventLog events_;
  // Ignores the library that the manager asks for and uses the one of the test's variant.
  ConnectManager2 manager_{events_, {.makeConnector = [](connection::DeviceLibrary, auto events) {
                             return connection::MakeConnector(GetParam().library,
                                                              std::move(events));
                           }}};
  const long conn_ = manager_.CreateConnector();
};

INSTANTIATE_TEST_SUITE_P(
    Ways, LinkDevice,
    testing::Values(LinkVariant{"Tcp", 0, connection::DeviceLibrary::kP2pLink},
                    LinkVariant{"Udp", 1, connection::DeviceLibrary::kP2pLink},
                    LinkVariant{"Alone", 0, connection::DeviceLibrary::kP2pLinkOwnSession}),
    [](const auto& info) { return info.param.name; });

TEST_P(LinkDevice, SendsLiveVideoAndSound) {
  manager_.Connect(kId, "admin:pw", conn_);
  manager_.OpenChannel(0, 0, 5, conn_);
  ASSERT_TRUE(events_.WaitForPictures(25));
  EXPECT_THAT(events_.Statuses(), ElementsAre(0, 3, 13));
  const auto pictures = events_.ShownPictures();
  // Numbers from 0 without a gap show that no picture was lost, repeated or reordered.
  for (int i = 0; i < 25; ++i) EXPECT_EQ(pictures[i].frameNumber, i);
  // The 5 given to OpenChannel comes back with the pictures.
  EXPECT_EQ(pictures[0].window, 5);

  ASSERT_TRUE(events_.WaitForSound(4000));
  const std::vector<int16_t> sound = events_.ReceivedSound();
  EXPECT_GT(test_support::ToneShare(sound.data(), sound.size(), 8000, 440), 0.9);
}

TEST_P(LinkDevice, CanBeConnectedAgainAfterALoss) {
  // The same connector is used throughout: neither a refused password nor a lost link may make it
  // unusable.
  manager_.Connect(kId, "admin:wrong", conn_);
  ASSERT_TRUE(events_.WaitFor("status 10"));
  manager_.Connect(kId, "admin:pw", conn_);
  manager_.OpenChannel(0, 0, 0, conn_);
  ASSERT_TRUE(events_.WaitForPictures(1));
  camera_.DropLinks();
  ASSERT_TRUE(events_.WaitFor("status 8 code -11 window 0"));
  manager_.Connect(kId, "admin:pw", conn_);
  manager_.OpenChannel(0, 0, 0, conn_);
  // The first opening has already caused this status once, so the second occurrence is the one
  // that proves the new connection works.
  EXPECT_TRUE(events_.WaitFor("status 13", 2));
}

TEST_P(LinkDevice, ListsAndPlaysItsRecordings) {
  manager_.Connect(kId, "admin:pw", conn_);
  // The hour searched contains the fixture's single recording of six seconds.
  manager_.SearchRec(kStart, kStart + 3600, 0, conn_);
  ASSERT_TRUE(events_.WaitFor("recordings end"));
  EXPECT_TRUE(events_.WaitFor("recording 1700000000 to 1700000006 type 1"));

  manager_.StartPlayback(kStart, kStart + 6, 0, 2, conn_);
  ASSERT_TRUE(events_.WaitForPictures(50));
  const auto pictures = events_.ShownPictures();
  for (int i = 0; i < 50; ++i) EXPECT_EQ(pictures[i].frameNumber, i);
  // A recording must be played at a natural pace. If the pictures were passed on as fast as they
  // arrive, 50 of them would take far less time.
  EXPECT_GT(pictures[49].time - pictures[0].time, std::chrono::milliseconds(1500));
  manager_.StopPlayback(conn_);
  EXPECT_TRUE(events_.WaitFor("status 14 code 0 window 2"));
}

TEST_P(LinkDevice, AnswersDataRequestsAndMovesItsCamera) {
  manager_.Connect(kId, "admin:pw", conn_);
  manager_.SendData("{\"ask\":1}", conn_);
  // This is the dataAnswer that the fixture gave to the camera.
  EXPECT_TRUE(events_.WaitFor("data {\"ok\":1}"));
  manager_.PtzCtrl(2, 0, conn_);
  EXPECT_TRUE(camera_.WaitForRequest("ptz channel=0"));
}

}  // namespace
