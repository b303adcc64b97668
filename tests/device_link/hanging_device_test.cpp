// Tests with cameras whose program hangs although their operating system still accepts data, and
// with cameras that merely have nothing to send.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <thread>
#include <type_traits>

#include "application.h"
#include "base/settings.h"
#include "test_devices/camera.h"

namespace device_link {
namespace {

using test_devices::BubbleCamera;
using test_devices::RelayCamera;
using test_devices::SoupCamera;

class HangingDevice : public testing::Test {
 protected:
  ~HangingDevice() override { base::SetSettings({}); }

  static void SetResponseTimeout(int ms) {
    base::Settings settings;
    settings.deviceKeepAliveDelayMs = ms;
    base::SetSettings(settings);
  }
  template <class Camera>
  static void LogIn(Connection& connection, const Camera& camera) {
    constexpr bool kIsBehindRelay = std::is_same_v<Camera, RelayCamera>;
    ASSERT_EQ(kIsBehindRelay ? connection.ConnectThroughRelay(camera.port())
                             : connection.Connect(camera.port()),
              0);
    ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  }

  template <class Camera>
  static void ExpectDisconnect() {
    SetResponseTimeout(100);
    Camera camera;
    Application application;
    Connection connection;
    LogIn(connection, camera);
    ASSERT_EQ(ke_p2p_open_channel(connection, 0, 0, 1), 0);
    ASSERT_FALSE(application.TakeFrames(3).empty());
    camera.SetFaults({.sendsNothing = true});
    EXPECT_TRUE(application.WaitForEvent("disconnect 5"));
  }
};

TEST_F(HangingDevice, IsReportedAsLost) {
  ExpectDisconnect<BubbleCamera>();
  ExpectDisconnect<SoupCamera>();
  ExpectDisconnect<RelayCamera>();
}

TEST_F(HangingDevice, DevicesWithNothingToSendStayConnected) {
  SetResponseTimeout(2000);
  BubbleCamera bubble, idle;
  SoupCamera soup, slow;
  RelayCamera relay;
  Application application;
  Connection connections[5];
  LogIn(connections[0], bubble);
  LogIn(connections[1], soup);
  LogIn(connections[2], relay);
  LogIn(connections[3], idle);
  LogIn(connections[4], slow);
  bubble.SetFaults({.hasNoSignal = true});
  soup.SetFaults({.hasNoSignal = true});
  relay.SetFaults({.hasNoSignal = true});
  // From now on, both cameras send nothing by themselves. That is normal for "idle", which has no
  // open stream. "slow" only sends the message that this test sends below.
  idle.SetFaults({.sendsNothing = true});
  slow.SetFaults({.sendsNothing = true});
  for (const int i : {0, 1, 2, 4}) ASSERT_EQ(ke_p2p_open_channel(connections[i], 0, 0, 1), 0);

  // Over a bad connection, one message can take longer than the time after which a silent device is
  // lost.
  for (const char byte : test_devices::MakeSoupMessage("<SOUP/>").substr(0, 5)) {
    slow.SendBytes({&byte, 1});
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  }
  // The second request for the number of channels shows that these cameras are still connected.
  EXPECT_TRUE(bubble.WaitForRequest("count channels", 2));
  EXPECT_TRUE(soup.WaitForRequest("<devinfo camcnt", 2));
  EXPECT_TRUE(relay.WaitForRequest("<devinfo camcnt", 2));
  EXPECT_THAT(application.Events(), testing::Not(testing::Contains("disconnect 5")));
}

}  // namespace
}  // namespace device_link
