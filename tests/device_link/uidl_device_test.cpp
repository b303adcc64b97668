// The API against a simulated camera that is found by its 20-character id.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "application.h"
#include "test_devices/uidl_camera.h"

namespace device_link {
namespace {

using test_devices::UidlCamera;
using test_devices::UidlDevice;
using testing::ElementsAre;

class UidlLink : public testing::TestWithParam<int> {
 protected:
  UidlLink() { camera_.device().Announce(); }

  Application application_;
  UidlCamera camera_{{.liveSpeed = 10}, GetParam()};
  Connection connection_;
};

TEST_P(UidlLink, LiveStreamArrivesUnchanged) {
  ASSERT_EQ(ke_p2p_connect3(connection_, UidlDevice::kUid, "", 0), 0);
  ASSERT_EQ(ke_p2p_login(connection_, "admin", "pw"), 0);
  ASSERT_EQ(ke_p2p_open_channel(connection_, 0, 0, 1), 0);
  EXPECT_TRUE(application_.WaitForEvent("channel 0 0 sim"));
  ExpectClip(application_.TakeFrames(150), *camera_.camera().options().channels[0][0]);
  ke_p2p_close(connection_);
  EXPECT_TRUE(camera_.camera().WaitForLinks(0));
  EXPECT_THAT(application_.Events(),
              ElementsAre("connect stcp", "login 0", "channel 0 0 sim", "disconnect 4"));
}

INSTANTIATE_TEST_SUITE_P(Loss, UidlLink, testing::Values(0, 7));

}  // namespace
}  // namespace device_link
