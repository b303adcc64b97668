// Tests the exported functions with a simulated camera that clients can find only through the
// cloud.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "application.h"
#include "base/settings.h"
#include "device_link/cloud/hole_and_relay.h"
#include "device_link/protocol/soup_udp.h"
#include "punched_device.h"
#include "rux_device.h"
#include "simulated_cloud.h"
#include "test_devices/camera.h"
#include "test_devices/udp_peer.h"
#include "test_rux/test_relay.h"

namespace device_link {
namespace {

using test_devices::UdpPeer;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;

bool ContainsText(const std::string& text, const std::string& part) {
  return text.find(part) != text.npos;
}

std::string MakeDeviceElements(uint16_t port) {
  return "<dvrip>127.0.0.1</dvrip><dvrport>" + std::to_string(port) + "</dvrport>";
}

std::string MakeRelayElements(uint16_t port) {
  return MakeDeviceElements(1) + "<turnserver>127.0.0.1:" + std::to_string(port) + "</turnserver>";
}

class PunchedDeviceTest : public testing::Test {
 protected:
  ~PunchedDeviceTest() override { base::SetSettings({}); }

  void UseCloud(const UdpPeer& cloud) {
    settings_.lanBroadcast = settings_.gatewayHost = "127.0.0.1";
    settings_.bubbleSearchPort = settings_.soupDiscoverPort = silentPeer_.port();
    settings_.gatewayPort = gateway_.port();
    settings_.cloudServerPort = cloud.port();
    base::SetSettings(settings_);
  }

  // "protocol" is the name of the expected protocol, and also the device's id.
  void ExpectLiveStream(const char* protocol) {
    ASSERT_EQ(ke_p2p_connect3(connection_, protocol, nullptr, 0), 0);
    EXPECT_STREQ(ke_p2p_GetConnectProto(connection_), protocol);
    ASSERT_EQ(ke_p2p_login(connection_, "admin", "pw"), 0);
    ASSERT_EQ(ke_p2p_open_channel(connection_, 0, 0, 1), 0);
    ExpectClip(application_.TakeFrames(150), *camera_.options().channels[0][0]);
    EXPECT_EQ(ke_p2p_open_channel(connection_, 0, 0, 0), 0);
    EXPECT_TRUE(camera_.WaitForRequest("opt=\"stop\""));
    ke_p2p_close(connection_);
    EXPECT_TRUE(camera_.WaitForLinks(0));
  }

  const UdpPeer silentPeer_{[](const std::string&) { return std::string(); }};
  const UdpPeer gateway_{[](const std::string& request) {
    return MakeCloudAnswer(81001, request, "<ip>127.0.0.1</ip>");
  }};
  base::Settings settings_;
  test_devices::SoupCamera camera_{{.liveSpeed = 10}};
  Application application_;
  Connection connection_;
};

TEST_F(PunchedDeviceTest, LiveStreamArrivesByHolePunchingDespiteLostDatagrams) {
  const PunchedDevice device(camera_.port(), false, 20);
  test_devices::RequestLog reports;
  const UdpPeer cloud([&](const std::string& request) {
    if (ContainsText(request, "<session>")) {
      if (ContainsText(request, "<id>hole</id>")) reports.Add(request);
      return request;
    }
    return ContainsText(request, "<cmd>20101</cmd>") && ContainsText(request, "<id>hole</id>")
               ? MakeCloudAnswer(21101, request, MakeDeviceElements(device.port()))
               : "";
  });
  UseCloud(cloud);
  ke_p2p_set_clientinfo_type("CMS");
  ke_p2p_set_clientinfo_bundleid(std::string(63, 'b').c_str());
  ke_p2p_set_clientinfo_version(std::string(31, 'v').c_str());
  ExpectLiveStream("hole");
  ke_p2p_set_clientinfo_type("");
  ke_p2p_set_clientinfo_bundleid("");
  ke_p2p_set_clientinfo_version("");

  ASSERT_TRUE(reports.WaitForRequest("<cmd>20006</cmd>", 1, std::chrono::seconds(20)));
  EXPECT_THAT(reports.GetAll(),
              ElementsAre(HasSubstr("<cmd>20004</cmd>"),
                          ContainsRegex("<result>hole2&ct=CMS&bid=b+&ver=v+&sver=0.9.1</result>"),
                          ContainsRegex("<result>[0-9.]+KB/s&t=[0-9]+B&d=[0-9]+s&ct=CMS&")));
}

TEST_F(PunchedDeviceTest, LiveStreamArrivesThroughARelay) {
  const PunchedDevice device(camera_.port(), true, 0);
  const UdpPeer cloud([&](const std::string& request) {
    return ContainsText(request, "<cmd>20011</cmd>") &&
                   ContainsText(request, "<id>turn</id><channelname>")
               ? MakeCloudAnswer(21011, request, MakeRelayElements(device.port()))
               : "";
  });
  UseCloud(cloud);
  ExpectLiveStream("turn");
}

class RuxDeviceTest : public PunchedDeviceTest, public testing::WithParamInterface<rux::Version> {
 protected:
  const std::string transferElement_ =
      "<transfer>" + std::to_string(static_cast<int>(GetParam())) + "</transfer>";
};

INSTANTIATE_TEST_SUITE_P(Versions, RuxDeviceTest,
                         testing::Values(rux::Version::kOne, rux::Version::kTwo), rux::VersionName);

TEST_P(RuxDeviceTest, LiveStreamArrivesByHolePunching) {
  const RuxDevice device(camera_.port(), GetParam());
  const UdpPeer cloud([&](const std::string& request) {
    return ContainsText(request, "<cmd>20101</cmd>") && ContainsText(request, "<id>hole</id>")
               ? MakeCloudAnswer(21101, request,
                                 MakeDeviceElements(device.port()) + transferElement_)
               : "";
  });
  UseCloud(cloud);
  ExpectLiveStream("hole");
}

// On the local network, no cloud server and no hole punching are needed.
TEST(RuxDeviceAddress, IsEnoughToConnect) {
  const test_devices::SoupCamera camera;
  const RuxDevice device(camera.port(), rux::Version::kOne);
  struct : ProtocolSink {
  } sink;
  ProtocolHole hole(sink);
  ASSERT_EQ(hole.ConnectToServer("127.0.0.1", device.port(), ""), 0);
  EXPECT_EQ(hole.CheckUser("admin", "pw"), LoginResult::kAccepted);
}

TEST_P(RuxDeviceTest, LiveStreamArrivesThroughARelay) {
  const rux::TestRelay relay(GetParam());
  RuxDevice device(camera_.port(), GetParam(), relay.address());
  const UdpPeer cloud([&](const std::string& request) {
    constexpr std::string_view kBeforeName = "<id>turn</id><channelname>";
    const size_t at = request.find(kBeforeName);
    if (at == request.npos) return std::string();
    device.OpenChannel(request.substr(at + kBeforeName.size(), 16));
    return MakeCloudAnswer(21011, request,
                           MakeRelayElements(ntohs(relay.address().sin_port)) + transferElement_);
  });
  UseCloud(cloud);
  ExpectLiveStream("turn");
  EXPECT_GT(relay.forwardedCount(), 0);
}

TEST(CloudRequests, ReturnADifferentErrorForEachFailure) {
  const std::string device = MakeDeviceElements(9);
  const std::string relay = MakeRelayElements(9);
  const struct {
    const char* name;
    int command;  // command of the server's answer; 0: no answer
    std::string body;
    int holeResult, turnResult;
  } kCases[] = {
      {"no answer", 0, "", -2, -2},
      {"an answer to another request", 21102, "<random>1</random>", -2, -2},
      {"an offline device", 21100, "<errcmd>20101</errcmd><ecode>5</ecode>", -4, -2},
      {"no relay", 21100, "<errcmd>20011</errcmd><ecode>5</ecode>", -2, -3},
      {"error 0", 21100, "<errcmd>20011</errcmd><ecode>0</ecode>", -2, -2},
      {"a device that doesn't answer", 21101, device, -6, -2},
      {"another transfer method", 21101, device + "<transfer>3</transfer>", -5, -2},
      {"a relay with another transfer method", 21011, relay + "<transfer>3</transfer>", -2, -4},
      {"a relay", 21011, relay, -2, 0},
  };
  std::vector<std::thread> requests;
  for (const auto& testCase : kCases) {
    requests.emplace_back([&testCase] {
      const UdpPeer cloud([&](const std::string& request) {
        return testCase.command == 0 ? ""
                                     : MakeCloudAnswer(testCase.command, request, testCase.body);
      });
      const sockaddr_in server = *base::ResolveIpv4("127.0.0.1", cloud.port());
      const std::atomic<bool> stop = false;
      cloud::Peer peer;
      base::UdpSocket socket;
      EXPECT_EQ(cloud::HoleReq(socket, server, "ID", stop, peer), testCase.holeResult)
          << testCase.name;
      EXPECT_EQ(cloud::TurnReq(socket, server, "ID", "NAME", stop, peer), testCase.turnResult)
          << testCase.name;
    });
  }
  for (std::thread& request : requests) request.join();
}

TEST(CloudRequests, IgnoreAnswersToOtherRequests) {
  int requests = 0;
  const UdpPeer cloud([&](const std::string& request) {
    return ++requests == 1 ? MakeCloudAnswer(21011, "<tick>1</tick></head>", MakeRelayElements(8))
                           : MakeCloudAnswer(21011, request, MakeRelayElements(9));
  });
  const sockaddr_in server = *base::ResolveIpv4("127.0.0.1", cloud.port());
  const std::atomic<bool> stop = false;
  cloud::Peer relay;
  base::UdpSocket socket;
  EXPECT_EQ(cloud::TurnReq(socket, server, "ID", "NAME", stop, relay), 0);
  EXPECT_EQ(ntohs(relay.address.sin_port), 9);
}

TEST(CloudRequests, AcceptThePunchMessageBeforeTheServersAnswer) {
  int requests = 0;
  const UdpPeer cloud([&](const std::string& request) {
    if (!ContainsText(request, "<cmd>20101</cmd>")) return std::string();
    if (++requests > 1)
      return MakeCloudAnswer(21101, request, MakeDeviceElements(9) + "<transfer>1</transfer>");
    const size_t random = request.find("<random>");
    return MakeCloudAnswer(30101, request,
                           request.substr(random, request.find("</yora>") - random));
  });
  const sockaddr_in server = *base::ResolveIpv4("127.0.0.1", cloud.port());
  const std::atomic<bool> stop = false;
  cloud::Peer peer;
  base::UdpSocket socket;
  EXPECT_EQ(cloud::HoleReq(socket, server, "ID", stop, peer), 0);
  EXPECT_EQ(peer.address.sin_port, server.sin_port);
  EXPECT_EQ(peer.method, cloud::kRux);
}

}  // namespace
}  // namespace device_link
