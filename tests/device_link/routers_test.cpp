// Connects to a camera in another home network. tests/support/behind_routers.sh creates both
// networks and runs this test.
#include <gtest/gtest.h>

#include <optional>

#include "application.h"
#include "rux_device.h"
#include "simulated_cloud.h"
#include "test_devices/camera.h"
#include "test_rux/test_endpoint.h"
#include "test_support/home.h"

namespace device_link {
namespace {

TEST(DeviceBehindRouters, IsReachedByHolePunching) {
  const std::string cloudIp = "203.0.113.1";
  std::optional<test_devices::SoupCamera> camera;
  std::optional<RuxDevice> device;
  {
    const test_support::ScopedHomeNetwork home(2);
    camera.emplace();
    device.emplace(camera->port(), rux::Version::kTwo);
  }

  // The simulated cloud server tells client and device each other's public address, and lets the
  // device punch first.
  std::promise<sockaddr_in> publicAddress;
  std::shared_future<sockaddr_in> deviceAddress = publicAddress.get_future();
  const rux::UdpListener cloud([&](base::UdpSocket& socket, const base::Datagram& datagram) {
    const std::string& request = datagram.data;
    const auto contains = [&](const char* text) { return request.find(text) != request.npos; };
    if (request == "device") {
      publicAddress.set_value(datagram.from);
    } else if (contains("<cmd>80001</cmd>")) {
      socket.Send(MakeCloudAnswer(81001, request, "<ip>" + cloudIp + "</ip>"), datagram.from);
    } else if (contains("<cmd>20101</cmd>")) {
      const size_t random = request.find("<random>");
      device->Send(
          MakeCloudAnswer(30101, request, request.substr(random, request.find("</yora>") - random)),
          datagram.from);
      const sockaddr_in address = deviceAddress.get();
      socket.Send(MakeCloudAnswer(21101, request,
                                  "<dvrip>" + base::FormatIpAddress(address) + "</dvrip><dvrport>" +
                                      std::to_string(ntohs(address.sin_port)) +
                                      "</dvrport><transfer>2</transfer>"),
                  datagram.from);
    }
  });
  const uint16_t port = ntohs(cloud.address().sin_port);
  device->Send("device", *base::ParseIpv4(cloudIp, port));
  ASSERT_EQ(deviceAddress.wait_for(std::chrono::seconds(20)), std::future_status::ready);

  const test_support::ScopedHomeNetwork home(1);
  base::Settings settings;
  settings.gatewayHost = cloudIp;
  settings.gatewayPort = settings.cloudServerPort = port;
  base::SetSettings(settings);
  Application application;
  const Connection connection;
  ASSERT_EQ(ke_p2p_connect3(connection, "DEVICE01", nullptr, 0), 0);
  EXPECT_STREQ(ke_p2p_GetConnectProto(connection), "hole");
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  ASSERT_EQ(ke_p2p_open_channel(connection, 0, 0, 1), 0);
  EXPECT_GE(application.TakeFrames(10).size(), 10u);
}

}  // namespace
}  // namespace device_link
