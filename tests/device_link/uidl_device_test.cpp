// Tests the exported functions with a simulated camera that is found by its 20-character id.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <optional>

#include "application.h"
#include "test_devices/uidl_camera.h"
#include "test_devices/uidl_servers.h"

namespace device_link {
namespace {

using test_devices::UidlCamera;
using test_devices::UidlDevice;
using testing::ElementsAre;

class UidlLink : public testing::TestWithParam<int> {
 protected:
  UidlLink() {
    camera_.device().MakeClientsSearchHere();
    // Starts the UIDL library, which searches for devices at the port of the camera.
    application_.emplace();
    connection_.emplace();
  }

  UidlCamera camera_{{.liveSpeed = 10}, GetParam()};
  std::optional<Application> application_;
  std::optional<Connection> connection_;
};

TEST_P(UidlLink, LiveStreamArrivesUnchanged) {
  ASSERT_EQ(ke_p2p_connect3(*connection_, UidlDevice::kUid, "", 0), 0);
  ASSERT_EQ(ke_p2p_login(*connection_, "admin", "pw"), 0);
  ASSERT_EQ(ke_p2p_open_channel(*connection_, 0, 0, 1), 0);
  EXPECT_TRUE(application_->WaitForEvent("channel 0 0 sim"));
  ExpectClip(application_->TakeFrames(150), *camera_.camera().options().channels[0][0]);
  ke_p2p_close(*connection_);
  EXPECT_TRUE(camera_.camera().WaitForLinks(0));
  EXPECT_THAT(application_->Events(),
              ElementsAre("connect stcp", "login 0", "channel 0 0 sim", "disconnect 4"));
}

// Applications call ke_p2p_reset_transfer after the machine has changed to another network.
TEST_P(UidlLink, ResetEndsTheConnectionAndANewOneWorks) {
  ASSERT_EQ(ke_p2p_connect3(*connection_, UidlDevice::kUid, "", 0), 0);
  const auto start = base::Clock::now();
  EXPECT_EQ(ke_p2p_reset_transfer(), 0);
  EXPECT_TRUE(application_->WaitForEvent("disconnect 5"));
  // The limit is generous, because the machine may be busy.
  EXPECT_LT(base::Clock::now() - start, std::chrono::seconds(5));
  const Connection second;
  EXPECT_EQ(ke_p2p_connect3(second, UidlDevice::kUid, "", 0), 0);
}

INSTANTIATE_TEST_SUITE_P(Loss, UidlLink, testing::Values(0, 7));

// Checks whether a device is online. The answer depends on what the device's servers return.
TEST(UidlDeviceCheck, ReportsTheServersAnswerOnce) {
  constexpr int kUnknown = 0x0227;
  constexpr int kAsleep = 0x0229;
  const auto callback = [](int result, void* user) {
    static_cast<std::promise<int>*>(user)->set_value(result);
  };
  std::promise<int> unused;
  EXPECT_EQ(ke_p2p_check_roza_dev_online(UidlDevice::kUid, 1000, callback, &unused), -1);
  for (const auto& [answer, expected] :
       {std::pair{0x0212, 0}, {kUnknown, -90}, {kAsleep, -64}, {0, -13}}) {
    UidlDevice device;
    const test_devices::UidlServers servers(device, {.punch = true, .answer = answer});
    servers.MakeClientsUseServers();
    P2PCallBack callbacks{};
    ASSERT_EQ(ke_p2p_init(&callbacks), 0);
    EXPECT_EQ(ke_p2p_check_roza_dev_online(nullptr, 1000, callback, &unused), -1);
    EXPECT_EQ(ke_p2p_check_roza_dev_online(UidlDevice::kUid, 1000, nullptr, &unused), -1);
    EXPECT_EQ(ke_p2p_check_roza_dev_online("short", 1000, callback, &unused), -10);
    std::promise<int> result;
    const int timeoutMs = expected == -13 ? 1000 : 20000;
    EXPECT_EQ(ke_p2p_check_roza_dev_online(UidlDevice::kUid, timeoutMs, callback, &result), 0);
    EXPECT_EQ(result.get_future().get(), expected);
    ke_p2p_exit();
  }
}

}  // namespace
}  // namespace device_link
