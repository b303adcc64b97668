// Connects a client and a device that are in two different home networks, behind routers. The
// script tests/support/behind_routers.sh simulates these networks and runs this program.
#include <gtest/gtest.h>

#include <optional>

#include "base/settings.h"
#include "client.h"
#include "link_camera.h"
#include "link_cloud.h"
#include "test_support/home.h"

namespace {

void ExpectVideo(const char* linkType) {
  const char* const serverHost = "203.0.113.1";
  const LinkCloud cloud({.host = serverHost});
  base::Settings settings;
  settings.linkGatewayHost = serverHost;
  settings.linkGatewayPort = cloud.gatewayPort();
  base::SetSettings(settings);
  std::optional<LinkCamera> device;
  {
    const test_support::ScopedHomeNetwork home(2);
    device.emplace();
  }
  ASSERT_TRUE(device->WaitForEvent("error 200 12345678"));

  const test_support::ScopedHomeNetwork home(1);
  ASSERT_EQ(vlnk_init(&Client::Callbacks()), 0);
  {
    Client client;
    EXPECT_EQ(vlnk_connect(client.handle(), "12345678", nullptr, 0), 0);
    EXPECT_TRUE(client.WaitForEvent(std::string("connect ") + linkType));
    EXPECT_EQ(vlnk_login(client.handle(), "admin", "pw"), 0);
    EXPECT_EQ(vlnk_open_stream(client.handle(), 0, 0), 0);
    EXPECT_GE(client.WaitForFrames(10).size(), 10u);
  }
  vlnk_exit();
}

TEST(LinkBehindRouters, ConnectsByHolePunching) {
  ExpectVideo("Hole");
}

TEST(LinkBehindRouters, ConnectsOverARelay) {
  ExpectVideo("TurnTcp");
}

}  // namespace
