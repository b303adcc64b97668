// Connections to simulated cameras over the P2P link SDK, as a page starts them.
#include <gmock/gmock.h>

#include "connection/manager.h"
#include "connection_test_support/event_log.h"
#include "link_camera.h"
#include "p2p_link/vlnk.h"

using testing::ElementsAre;

namespace {

// The sessions of devices outlive the connections.
struct SdkEnd : testing::Environment {
  void TearDown() override { vlnk_exit(); }
};
const auto* const sdkEnd = testing::AddGlobalTestEnvironment(new SdkEnd);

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

TEST_F(LinkDevice, ListsAndPlaysItsRecordings) {
  constexpr int kStart = 1'700'000'000;
  const LinkCamera camera("recorder", {.recordings = {{.start = kStart, .end = kStart + 6}}});
  manager_.Connect("recorder", "admin:pw", conn_);
  manager_.SearchRec(kStart, kStart + 3600, 0, conn_);
  ASSERT_TRUE(events_.WaitFor("recordings end"));
  EXPECT_TRUE(events_.WaitFor("recording 1700000000 to 1700000006 type 1"));

  manager_.StartPlayback(kStart, kStart + 6, 0, 2, conn_);
  ASSERT_TRUE(events_.WaitForPictures(50));
  const auto pictures = events_.Pictures();
  for (int i = 0; i < 50; ++i) EXPECT_EQ(pictures[i].frame, i);
  EXPECT_GT(pictures[49].time - pictures[0].time, std::chrono::milliseconds(1500));
  manager_.StopPlayback(conn_);
  EXPECT_TRUE(events_.WaitFor("status 14 code 0 window 2"));
}

TEST_F(LinkDevice, AnswersAndMoves) {
  const LinkCamera camera("gate", {.dataAnswer = "{\"ok\":1}"});
  manager_.Connect("gate", "admin:pw", conn_);
  manager_.SendData("{\"ask\":1}", conn_);
  EXPECT_TRUE(events_.WaitFor("data {\"ok\":1}"));
  manager_.PtzCtrl(2, 0, conn_);
  EXPECT_TRUE(camera.WaitForRequest("ptz channel=0"));
}

}  // namespace
