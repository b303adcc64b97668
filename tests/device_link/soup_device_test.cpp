// Tests the exported functions with a simulated camera that uses SOUP over TCP.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "application.h"
#include "test_devices/camera.h"

namespace device_link {
namespace {

using testing::ElementsAre;

// The tests drive a simulated camera through the exported functions and compare what the camera
// received and what the application was told. connection_ is declared last, so it's destroyed
// before the application and the camera.
class SoupDevice : public testing::Test {
 protected:
  void ConnectAndLogIn() {
    ASSERT_EQ(connection_.Connect(camera_.port()), 0);
    ASSERT_EQ(ke_p2p_login(connection_, "admin", "pw"), 0);
  }

  test_devices::SoupCamera camera_{{.liveSpeed = 10, .dataAnswer = "answer"}};
  Application application_;
  Connection connection_;
};

TEST_F(SoupDevice, LiveStreamArrivesUnchanged) {
  ConnectAndLogIn();
  EXPECT_STREQ(ke_p2p_GetConnectProto(connection_), "stcp");
  EXPECT_EQ(ke_p2p_getChannelCount(connection_), 1);
  ASSERT_EQ(ke_p2p_open_channel(connection_, 0, 0, 1), 0);
  EXPECT_TRUE(application_.WaitForEvent("channel 0 0 sim"));

  // Compares 150 received frames with the clip that the camera plays on its first channel and
  // stream.
  ExpectClip(application_.TakeFrames(150), *camera_.options().channels[0][0]);
  EXPECT_TRUE(camera_.WaitForRequest("<bandwidth "));
  EXPECT_EQ(ke_p2p_open_channel(connection_, 0, 0, 0), 0);
  EXPECT_TRUE(camera_.WaitForRequest("opt=\"stop\""));
  ke_p2p_close(connection_);
  // Closing the connection from this side gives "disconnect 4", while a dropped link gives
  // "disconnect 5" in LostConnectionIsReportedOnce.
  EXPECT_THAT(application_.Events(),
              ElementsAre("connect stcp", "login 0", "channel 0 0 sim", "disconnect 4"));
}

TEST_F(SoupDevice, CommandsReachTheCamera) {
  ConnectAndLogIn();
  const struct {
    int action, start;
    const char* message;
  } kMoves[] = {
      {0, 1, R"(act="up" param1="7" param2="0")"},
      {8, 1, R"(act="auto" param1="1" param2="0")"},
      {8, 0, R"(act="auto" param1="0" param2="0")"},
      {27, 1, R"(act="aux2" param1="2" param2="1")"},
      {27, 0, R"(act="aux" param1="2" param2="0")"},
      {30, 1, R"(act="preset_g" param1="7" param2="9")"},
      {30, 0, R"(act="stop" param1="0" param2="0")"},
  };
  // Every call passes 7 and 9, so the expected texts show which actions use them: "up" sends only
  // the 7, "preset_g" sends both, and "auto" replaces them with 1 for start and 0 for stop.
  for (const auto& move : kMoves) {
    EXPECT_EQ(ke_p2p_ptz_ctrl(connection_, 1, move.action, move.start, 7, 9), 0);
    EXPECT_TRUE(camera_.WaitForRequest(std::string(R"(<ptz chl="1" )") + move.message));
  }

  VCON_HANDLE* vcon = ke_p2p_vcon_create(connection_, "a\"b");
  ASSERT_TRUE(vcon);
  // The quote in the program's name must be escaped, or it would end the XML attribute early.
  EXPECT_TRUE(camera_.WaitForRequest("app=\"a&quot;b\""));
  char question[] = "question";
  EXPECT_EQ(ke_p2p_vcon_send(vcon, 8, nullptr), -1);
  EXPECT_EQ(ke_p2p_vcon_send(vcon, -8, question), -1);
  EXPECT_EQ(ke_p2p_send_data(connection_, nullptr, 8), -1);
  EXPECT_EQ(ke_p2p_vcon_send(vcon, 8, question), 0);
  EXPECT_TRUE(application_.WaitForEvent("vcon answer"));
  EXPECT_EQ(ke_p2p_vcon_destroy(vcon), 0);

  // Sound can be sent only during a call: the same arguments fail here and succeed after
  // ke_p2p_vop2p_call. Null data is refused even during the call.
  EXPECT_EQ(ke_p2p_vop2p_talk_send(connection_, question, 8, 5, "G711A", 8000, 16, 1, 2), -1);
  EXPECT_EQ(ke_p2p_vop2p_call(connection_, 3), 0);
  EXPECT_EQ(ke_p2p_vop2p_talk_send(connection_, question, 8, 5, "G711A", 8000, 16, 1, 2), 0);
  EXPECT_EQ(ke_p2p_vop2p_talk_send(connection_, nullptr, 8, 5, "G711A", 8000, 16, 1, 2), -1);
  EXPECT_TRUE(camera_.WaitForRequest(
      R"(<VoP2P cmd="data"  length="8" source="client" timestamp_ms="5" enc="G711A" )"
      R"(samplerate="8000" samplewidth="16" channels="1" compress="2.0" ticket=")"));
  EXPECT_EQ(ke_p2p_vop2p_hangup(connection_), 0);
  EXPECT_EQ(ke_p2p_vop2p_hangup(connection_), -1);

  // The 3 becomes the type "img", the 1 the channel and the 42 the ticket.
  EXPECT_EQ(ke_p2p_pull_alarmmsg(connection_, 3, 1, 42), 0);
  EXPECT_TRUE(camera_.WaitForRequest(R"(<AlarmMsg cmd="pull" chn="1" ticket="42" type="img" />)"));
}

TEST_F(SoupDevice, WrongPasswordIsRefused) {
  ASSERT_EQ(connection_.Connect(camera_.port()), 0);
  EXPECT_EQ(ke_p2p_login(connection_, "admin", "wrong"), 2);
  EXPECT_EQ(ke_p2p_open_channel(connection_, 0, 0, 1), -1);
}

TEST_F(SoupDevice, LoginWithoutAnswerEndsAfterTenSecondsOrWithTheConnection) {
  camera_.SetFaults({.ignoresLogin = true});
  ASSERT_EQ(connection_.Connect(camera_.port()), 0);
  EXPECT_EQ(ke_p2p_login(connection_, "admin", "pw"), 1);
  // The login blocks, so it runs on another thread while this one drops the link. Waiting for the
  // request first makes sure that the login is already pending.
  auto login = std::async([&] { return ke_p2p_login(connection_, "admin", "pw"); });
  EXPECT_TRUE(camera_.WaitForRequest("<auth", 2));
  camera_.DropLinks();
  EXPECT_EQ(login.get(), 1);
}

TEST_F(SoupDevice, LostConnectionIsReportedOnce) {
  ConnectAndLogIn();
  ASSERT_EQ(ke_p2p_open_channel(connection_, 0, 0, 1), 0);
  EXPECT_FALSE(application_.TakeFrames(10).empty());
  camera_.DropLinks();
  EXPECT_TRUE(application_.WaitForEvent("disconnect 5"));
  EXPECT_EQ(ke_p2p_getChannelCount(connection_), -1);
  ke_p2p_close(connection_);
  // The list must match exactly, so closing a connection that is already lost may not add a second
  // disconnect.
  EXPECT_THAT(application_.Events(),
              ElementsAre("connect stcp", "login 0", "channel 0 0 sim", "disconnect 5"));
}

}  // namespace
}  // namespace device_link
