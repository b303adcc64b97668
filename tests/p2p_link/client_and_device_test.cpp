// Connects clients, which use vlnk.h, with devices, which use iot.h.
#include <gmock/gmock.h>

#include <future>

#include "base/settings.h"
#include "base/udp.h"
#include "client.h"
#include "link/log_file.h"
#include "link_camera.h"
#include "link_cloud.h"
#include "test_devices/plain_client.h"
#include "test_devices/udp_peer.h"
#include "test_devices/wire.h"

namespace {

// Connects to the camera, shows its live video and plays a recording.
void UseAllFeatures(const char* linkType) {
  ASSERT_EQ(vlnk_init(&Client::Callbacks()), 0);
  {
    Client client;
    ASSERT_EQ(vlnk_connect(client.handle(), "12345678", nullptr, 0), 0);
    EXPECT_TRUE(client.WaitForEvent(std::string("connect ") + linkType));
    EXPECT_EQ(vlnk_login(client.handle(), "admin", "pw"), 0);
    EXPECT_EQ(vlnk_open_stream(client.handle(), 0, 0), 0);
    const auto live = client.WaitForFrames(20);
    ASSERT_GE(live.size(), 20u);
    EXPECT_EQ(live[0].type, 1u) << "a key frame";
    EXPECT_EQ(vlnk_close_stream(client.handle(), 0, 0), 0);

    const uint8_t channel = 0;
    auto* playback = vlnk_rec_play_start(client.handle(), 1, &channel, 100, 106, 15);
    ASSERT_TRUE(playback);
    EXPECT_GE(client.WaitForFrames(live.size() + 50).size(), live.size() + 50);
    EXPECT_EQ(vlnk_rec_play_stop(playback), 0);
  }
  vlnk_exit();
}

// The client finds the device on the local network, which is this machine. The parameter is the
// type of links that the settings allow: 0 allows all types, so that TCP is used, and 1 only UDP.
class LanLinks : public testing::TestWithParam<int> {};

INSTANTIATE_TEST_SUITE_P(LinkTypes, LanLinks, testing::Values(0, 1),
                         [](const auto& info) { return info.param == 0 ? "Tcp" : "Udp"; });

TEST_P(LanLinks, CarryLiveAndRecordedVideo) {
  base::Settings settings;
  settings.lanBroadcast = "127.0.0.1";
  settings.linkSearchPort = test_devices::FindFreePort();
  settings.linkType = GetParam();
  base::SetSettings(settings);
  const LinkCamera device({.recordings = {{.start = 100, .end = 106}}});
  UseAllFeatures(GetParam() == 0 ? "IpTcp" : "IpUdp");
  EXPECT_TRUE(device.WaitForEvent("close -101"));
}

// The answer is too long for one message, so the link splits it into several messages.
TEST_P(LanLinks, CarryALongAnswer) {
  base::Settings settings;
  settings.lanBroadcast = "127.0.0.1";
  settings.linkSearchPort = test_devices::FindFreePort();
  settings.linkType = GetParam();
  base::SetSettings(settings);
  const std::string longText(3'000'000, 'x');
  const LinkCamera device({.dataAnswer = longText});
  vlnk_init(&Client::Callbacks());
  {
    const Client client;
    ASSERT_EQ(vlnk_connect(client.handle(), "12345678", nullptr, 0), 0);
    EXPECT_EQ(vlnk_remote_setup(client.handle(), "?", 1), 0);
    EXPECT_TRUE(client.WaitForEvent("setup " + longText));
  }
  vlnk_exit();
  base::SetSettings({});
}

// --- Connections by the device's id

// Makes clients and devices use the simulated servers.
void UseCloud(const LinkCloud& cloud) {
  base::Settings settings;
  settings.lanBroadcast = "127.0.0.1";
  settings.linkSearchPort = test_devices::FindFreePort();
  settings.linkGatewayHost = "127.0.0.1";
  settings.linkGatewayPort = cloud.gatewayPort();
  settings.linkRegistrationRetryMs = 10;
  base::SetSettings(settings);
}

// Changes the port for searches on the local network. The device has already opened the old port,
// so that clients no longer find it there and use the servers.
void HideDeviceFromLanSearch() {
  base::Settings settings = base::settings();
  settings.linkSearchPort = test_devices::FindFreePort();
  base::SetSettings(settings);
}

TEST(LinksById, ConnectOverEveryRoute) {
  const struct {
    const char* linkType;
    LinkCloud::Options options;
  } cases[] = {
      {"Hole", {}},
      {"TurnTcp", {.allowsHolePunching = false}},
      {"P2PTurnUdp", {.allowsHolePunching = false, .hasRelay = false}},
  };
  for (const auto& [linkType, options] : cases) {
    SCOPED_TRACE(linkType);
    LinkCloud cloud(options);
    UseCloud(cloud);
    const LinkCamera device({.recordings = {{.start = 100, .end = 106}}});
    ASSERT_TRUE(device.WaitForEvent("error 200 12345678"));
    HideDeviceFromLanSearch();
    UseAllFeatures(linkType);
    EXPECT_TRUE(device.WaitForEvent(std::string("open ") + linkType));
    EXPECT_TRUE(device.WaitForEvent("close -101"));
    EXPECT_TRUE(cloud.WaitForEmptyRelay());
    EXPECT_THAT(cloud.log.GetAll(), testing::Not(testing::Contains(testing::HasSubstr("wrong"))));
  }
  base::SetSettings({});
}

// Hole punching must work for all clients at the same time.
TEST(LinksById, ManyClientsConnectAtTheSameTime) {
  LinkCloud cloud;
  UseCloud(cloud);
  const LinkCamera device;
  ASSERT_TRUE(device.WaitForEvent("error 200 12345678"));
  HideDeviceFromLanSearch();
  ASSERT_EQ(vlnk_init(&Client::Callbacks()), 0);
  {
    const LogFile log;
    p2p_link::linkLog.SetLogLevel(base::kLogError);
    std::vector<Client> clients(64);
    std::vector<std::future<int>> results;
    for (Client& client : clients) {
      results.push_back(
          std::async(std::launch::async, vlnk_connect, client.handle(), "12345678", nullptr, 0));
    }
    for (auto& result : results) EXPECT_EQ(result.get(), 0);
    EXPECT_EQ(log.ReadText().find("no room"), std::string::npos);
  }
  vlnk_exit();
  base::SetSettings({});
}

TEST(LinksById, NewLinkReplacesAnOldLinkWithTheSameSession) {
  LinkCloud cloud({.reusesSession = true});
  UseCloud(cloud);
  const LinkCamera device;
  ASSERT_TRUE(device.WaitForEvent("error 200 12345678"));
  HideDeviceFromLanSearch();
  ASSERT_EQ(vlnk_init(&Client::Callbacks()), 0);
  {
    Client clients[2];
    for (Client& client : clients) {
      EXPECT_EQ(vlnk_connect(client.handle(), "12345678", nullptr, 0), 0);
      EXPECT_TRUE(client.WaitForEvent("connect Hole"));
    }
    EXPECT_EQ(vlnk_login(clients[1].handle(), "admin", "pw"), 0);
  }
  vlnk_exit();
  base::SetSettings({});
}

TEST(LinksById, DevicesRegisterAgainAfterAFailure) {
  LinkCloud cloud({.refusesFirstNonce = true, .refusesFirstLogin = true});
  UseCloud(cloud);
  {
    const LinkCamera device;
    ASSERT_TRUE(device.WaitForEvent("error -244 Dev Req Session"));
    ASSERT_TRUE(device.WaitForEvent("error -245 Dev Login P2P"));
    ASSERT_TRUE(device.WaitForEvent("error 200 12345678"));
    cloud.DropDeviceConnection();
    EXPECT_TRUE(device.WaitForEvent("error -200 12345678"));
    EXPECT_TRUE(device.WaitForEvent("error 200 12345678", 2));
    cloud.CloseDeviceLink();
    EXPECT_TRUE(device.WaitForEvent("error -200 12345678", 2));
    EXPECT_TRUE(device.WaitForEvent("error 200 12345678", 3));
  }
  EXPECT_TRUE(cloud.log.WaitForRequest("close message", 1, std::chrono::seconds(20)));
  EXPECT_THAT(cloud.log.GetAll()[0],
              testing::HasSubstr("\r\n\r\nsn=MODEL_12345678&module=&odm=&hwcode=&"
                                 "fwversion=01020302&version=01020302&area=&"
                                 "install_type=0&cloudrecord=0&stream_des="
                                 "{\"ch_count\":1,\"channels\":[{\"ch_id\":0,"
                                 "\"stream\":[0,1]}]}&r="));
  base::SetSettings({});
}

// Without pauses, thousands of devices would overload a server that is being restarted.
TEST(LinksById, DevicesPauseBeforeTheyRegisterAgain) {
  const LinkCloud cloud({.closesDeviceLinks = true});
  UseCloud(cloud);
  base::Settings settings = base::settings();
  settings.linkRegistrationRetryMs = 200;
  base::SetSettings(settings);
  const LinkCamera device;
  EXPECT_TRUE(cloud.log.WaitForRequest("POST", 2, std::chrono::seconds(20)));
  std::this_thread::sleep_for(std::chrono::seconds(1));
  EXPECT_LT(cloud.log.GetAll().size(), 10u);
  base::SetSettings({});
}

// The key of the device's connection to the P2P server isn't secret. Another host that knows the
// key must not be able to replace the server.
TEST(LinksById, OtherHostsCannotReplaceTheServer) {
  const LinkCloud cloud;
  UseCloud(cloud);
  const LinkCamera device;
  ASSERT_TRUE(device.WaitForEvent("error 200 12345678"));
  base::UdpSocket searchSocket;
  searchSocket.Send("{\"method\":\"search\",\"ticket\":1}",
                    *base::ParseIpv4("127.0.0.1", base::settings().linkSearchPort));
  const auto answer = searchSocket.Receive(base::Clock::now() + std::chrono::seconds(10));
  ASSERT_TRUE(answer);
  const std::string port = answer->data.substr(answer->data.find("tcpport") + 11);
  test_devices::PlainClient otherHost(static_cast<uint16_t>(std::stoi(port)));
  otherHost.Send(std::string(20, 'x') + base::settings().linkOpenText +
                 test_devices::LittleEndian(LinkCloud::kDeviceKey));
  EXPECT_EQ(otherHost.ReadBytes(16), base::settings().linkOpenedText);
  EXPECT_TRUE(otherHost.ReceivesNothing());
  EXPECT_THAT(device.Events(), testing::ElementsAre("error 200 12345678"));
  base::SetSettings({});
}

// vlnk_connect returns a special code, so that the application can try another library.
TEST(LinksById, ConnectReportsThatADeviceNeedsAnotherLibrary) {
  constexpr int kUseOtherLibrary = -12;
  const LinkCloud cloud;
  const test_devices::UdpPeer soupDevice(
      [](const std::string&) { return "<SOUP><Discover yoraid=\"34\"/></SOUP>"; });
  UseCloud(cloud);
  base::Settings settings = base::settings();
  settings.soupDiscoverPort = soupDevice.port();
  base::SetSettings(settings);
  vlnk_init(&Client::Callbacks());
  {
    const Client client;
    for (const char* id : {"34", "87654321"}) {
      EXPECT_EQ(vlnk_connect(client.handle(), id, nullptr, 0), kUseOtherLibrary) << id;
    }
  }
  vlnk_exit();
  base::SetSettings({});
}

TEST(LinksById, DevicesReportWhyTheyCannotRegister) {
  const std::pair<const char*, const char*> cases[] = {{"1007", "error -211 SN Not Exist"},
                                                       {"1008", "error -215 Resolve 500"},
                                                       {"1009", "error -212 Invalid SN"},
                                                       {"5", "error -210 Dev Resolve"},
                                                       {"?", "error -214 Resolve a invalid JSON"}};
  for (const auto& [error, event] : cases) {
    const LinkCloud cloud({.deviceError = error});
    UseCloud(cloud);
    EXPECT_TRUE(LinkCamera().WaitForEvent(event));
  }
  {
    const LinkCloud cloud;
    UseCloud(cloud);
    base::Settings settings = base::settings();
    settings.linkGatewayHost = std::string(64, 'x');  // not a valid host name
    base::SetSettings(settings);
    EXPECT_TRUE(LinkCamera().WaitForEvent("error -213 Resolve DNS"));
  }
  // A device can be closed without waiting for its next attempt to register.
  const LinkCloud cloud({.deviceError = "1007"});
  base::SetSettings({});
  const std::string gateway = "127.0.0.1:" + std::to_string(cloud.gatewayPort());
  auto device = std::make_unique<LinkCamera>(test_devices::CameraOptions{}, gateway.c_str());
  EXPECT_TRUE(cloud.log.WaitForRequest("POST", 1, std::chrono::seconds(20)));
  const auto start = base::Clock::now();
  device.reset();
  EXPECT_LT(base::Clock::now() - start, std::chrono::seconds(2));
}

}  // namespace
