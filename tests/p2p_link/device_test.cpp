// Connections to simulated cameras over the P2P link SDK, as a page starts them.
#include <gmock/gmock.h>

#include "connection/manager.h"
#include "connection_test_support/event_log.h"
#include "link_camera.h"

using testing::ElementsAre;

namespace {

class LinkDevice : public testing::Test {
 protected:
  EventLog events_;
  ConnectManager2 manager_{events_};
  const long conn_ = manager_.CreateConnector();
};

TEST_F(LinkDevice, ShowsWhatTheCameraSees) {
  const LinkCamera camera("front door");
  manager_.Connect("front door", "admin:pw", conn_);
  manager_.OpenChannel(0, 0, 5, conn_);
  ASSERT_TRUE(events_.WaitForPictures(25));
  EXPECT_THAT(events_.Statuses(), ElementsAre(0, 3, 13));
  const auto pictures = events_.Pictures();
  for (size_t i = 0; i < 25; ++i) EXPECT_EQ(pictures[i].frame, pictures[0].frame + int(i));
  EXPECT_EQ(pictures[0].window, 5);

  ASSERT_TRUE(events_.WaitForSound(4000));
  const std::vector<int16_t> sound = events_.Sound();
  EXPECT_GT(test_support::ToneShare(sound.data(), sound.size(), 8000, 440), 0.9);
}

TEST_F(LinkDevice, IsReportedWhenItIsLostAndFoundAgain) {
  LinkCamera camera("garage");
  manager_.Connect("garage", "admin:wrong", conn_);
  ASSERT_TRUE(events_.WaitFor("status 10"));
  manager_.Connect("garage", "admin:pw", conn_);
  manager_.OpenChannel(0, 0, 0, conn_);
  ASSERT_TRUE(events_.WaitForPictures(1));
  camera.DropLinks();
  ASSERT_TRUE(events_.WaitFor("status 8 code -11 window 0"));
  manager_.Connect("garage", "admin:pw", conn_);
  manager_.OpenChannel(0, 0, 0, conn_);
  EXPECT_TRUE(events_.WaitFor("status 13", 2));
}

}  // namespace
