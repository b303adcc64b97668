// Both ends of links: applications as devices and as clients.
#include <gmock/gmock.h>

#include "base/settings.h"
#include "client.h"
#include "device_end.h"
#include "test_devices/udp_peer.h"

namespace {

// Uses everything that a camera has.
void LookAtTheCamera(const char* way) {
  // The library must be initialized before the client exists. The inner block destroys the client
  // before vlnk_exit.
  ASSERT_EQ(vlnk_init(&Client::Callbacks()), 0);
  {
    Client client;
    ASSERT_EQ(vlnk_connect(client.handle(), "12345678", nullptr, 0), 0);
    EXPECT_TRUE(client.WaitFor(std::string("connect ") + way));
    EXPECT_EQ(vlnk_login(client.handle(), "admin", "pw"), 0);
    EXPECT_EQ(vlnk_open_stream(client.handle(), 0, 0), 0);
    const auto live = client.WaitForFrames(20);
    ASSERT_GE(live.size(), 20u);
    EXPECT_EQ(live[0].type, 1u) << "a key frame";
    EXPECT_EQ(vlnk_close_stream(client.handle(), 0, 0), 0);

    const uint8_t channel = 0;
    // The range from 100 to 106 is the recording that the device is created with.
    auto* playback = vlnk_rec_play_start(client.handle(), 1, &channel, 100, 106, 15);
    ASSERT_TRUE(playback);
    // The live frames count too: after 20 of them, the client waits for a total of 70, so playback
    // has to add 50.
    EXPECT_GE(client.WaitForFrames(live.size() + 50).size(), live.size() + 50);
    EXPECT_EQ(vlnk_rec_play_stop(playback), 0);
  }
  vlnk_exit();
}

// On the local network, which is this machine. Links go over TCP (0) or by datagrams (1).
class LocalEnds : public testing::TestWithParam<int> {};

INSTANTIATE_TEST_SUITE_P(Ways, LocalEnds, testing::Values(0, 1),
                         [](const auto& info) { return info.param == 0 ? "Tcp" : "Udp"; });

TEST_P(LocalEnds, MeetAndShowVideo) {
  base::Settings settings;
  settings.lanBroadcast = "127.0.0.1";
  // Device and client run in this process and share these settings, so both use this free port for
  // the search. It must be set before the device is created.
  settings.linkSearchPort = test_devices::FreePort();
  settings.linkType = GetParam();
  base::SetSettings(settings);
  const DeviceEnd device({.recordings = {{.start = 100, .end = 106}}});
  LookAtTheCamera(GetParam() == 0 ? "IpTcp" : "IpUdp");
  // The client is gone by now, and the device must have noticed the end of its link.
  EXPECT_TRUE(device.WaitFor("close -101"));
}

}  // namespace
