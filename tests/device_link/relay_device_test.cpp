// Tests the exported functions with a simulated camera behind a WebSocket relay.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "application.h"
#include "test_devices/camera.h"

namespace device_link {
namespace {

using test_devices::RelayCamera;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

std::string MakeRedirect(uint16_t port) {
  return "HTTP/1.1 101 Switching Protocols\r\nturnserver-ip:127.0.0.1\r\nturnserver-port:" +
         std::to_string(port) + "\r\ntype:tcp\r\n\r\n";
}

// Checks a live stream, whose frames the camera sends as control messages or as media messages.
void ExpectLiveStream(const RelayCamera& camera) {
  Application application;
  Connection connection;
  ASSERT_EQ(ke_p2p_connect3(connection, "SIMDEV01", nullptr, 0), 0);
  EXPECT_STREQ(ke_p2p_GetConnectProto(connection), "websocket");
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  ASSERT_EQ(ke_p2p_open_channel(connection, 0, 0, 1), 0);
  ExpectClip(application.TakeFrames(150), *camera.options().channels[0][0]);
  EXPECT_EQ(ke_p2p_open_channel(connection, 0, 0, 0), 0);
  EXPECT_TRUE(camera.WaitForRequest("opt=\"stop\""));
  ke_p2p_close(connection);
  EXPECT_THAT(application.Events(),
              ElementsAre("connect websocket", "login 0", "channel 0 0 sim", "disconnect 4"));

  const std::vector<std::string> requests = camera.GetRequests();
  EXPECT_THAT(requests[0], StartsWith("GET /index?yoraid=SIMDEV01&bundleid= HTTP/1.1\r\n"));
  EXPECT_THAT(requests, Contains(HasSubstr("yoraid=\"SIMDEV01\"")));
  EXPECT_THAT(requests, Not(Contains(HasSubstr("<bandwidth"))));
}

TEST(RelayDevice, LiveStreamArrivesUnchanged) {
  const RelayCamera camera({.liveSpeed = 10});
  ke_p2p_set_tcpt_server("127.0.0.1", camera.port());
  ExpectLiveStream(camera);
}

TEST(RelayDevice, LiveStreamArrivesAfterARedirectToAnotherRelay) {
  const RelayCamera camera({.liveSpeed = 10, .liveAsMessages = false});
  const RelayCamera firstRelay({.relayAnswer = MakeRedirect(camera.port())});
  ke_p2p_set_tcpt_server("127.0.0.1", firstRelay.port());
  ExpectLiveStream(camera);
}

TEST(RelayDevice, PlaybackCanBePausedContinuedAndMoved) {
  constexpr int kStart = 1'700'000'000;
  const RelayCamera camera({.recordings = {{.start = kStart, .end = kStart + 1000}}});
  Application application;
  Connection connection;
  ASSERT_EQ(connection.ConnectThroughRelay(camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);

  std::atomic<unsigned int> timeSec = 0;
  const auto storeTime = [](void*, int, int, int, int, const char*, int, int, int, int,
                            unsigned long long, unsigned int seconds, void* user) {
    auto& latestTime = *static_cast<std::atomic<unsigned int>*>(user);
    latestTime = seconds;
    latestTime.notify_all();
  };
  char channel = 0;
  const auto playback = reinterpret_cast<unsigned long>(ke_p2p_rec_PlaybackStart(
      connection, &channel, 1, kStart, kStart + 100, 15, storeTime, &timeSec));
  ASSERT_TRUE(playback);
  EXPECT_EQ(ke_p2p_rec_PlaybackContinue(playback), -1);
  EXPECT_EQ(ke_p2p_rec_PlaybackPause(playback), 0);
  EXPECT_EQ(ke_p2p_rec_PlaybackContinue(playback), 0);
  EXPECT_EQ(ke_p2p_rec_PlaybackSeek(playback, kStart + 500, kStart + 600, 15), 0);
  for (unsigned int now = timeSec; now < kStart + 500; now = timeSec) timeSec.wait(now);
  EXPECT_EQ(ke_p2p_rec_PlaybackStop(playback), 0);
  EXPECT_TRUE(camera.WaitForRequest("cmd=\"stop\""));

  std::vector<std::string> commands;
  for (const std::string& request : camera.GetRequests()) {
    if (const size_t at = request.find("cmd="); at != request.npos) {
      commands.push_back(request.substr(at, request.find("/>") - at));
    }
  }
  EXPECT_THAT(
      commands,
      ElementsAre(R"(cmd="play" chn="0"  starttime="1700000000" endtime="1700000100" type="15")",
                  R"(cmd="pause" )", R"(cmd="continue" )",
                  R"(cmd="seek" starttime="1700000500" endtime="1700000600" type="15")",
                  R"(cmd="stop" )"));
}

TEST(RelayDevice, SurvivesMalformedFrames) {
  RelayCamera camera({.liveSpeed = 10});
  Application application;
  Connection connection;
  ASSERT_EQ(connection.ConnectThroughRelay(camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  ASSERT_EQ(ke_p2p_open_channel(connection, 0, 0, 1), 0);
  EXPECT_FALSE(application.TakeFrames(10).empty());
  // Frames with a wrong length are dropped.
  for (const int error : {1, 1 << 30, -1'000'000}) {
    camera.SetFaults({.lengthError = error});
    EXPECT_EQ(ke_p2p_getChannelCount(connection), 1);
  }
  camera.SetFaults({});
  application.DiscardFrames();
  EXPECT_FALSE(application.TakeFrames(10).empty());
  camera.SendBytes("\x82\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xF8");
  EXPECT_TRUE(application.WaitForEvent("disconnect 5"));
}

TEST(RelayDevice, IsReportedAsLostWhenItRefusesAStream) {
  const RelayCamera camera;
  Application application;
  Connection connection;
  ASSERT_EQ(connection.ConnectThroughRelay(camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  ASSERT_EQ(ke_p2p_open_channel(connection, 7, 0, 1), 0);
  EXPECT_TRUE(application.WaitForEvent("disconnect 5"));
  EXPECT_EQ(ke_p2p_getChannelCount(connection), -1);
  ke_p2p_close(connection);
  EXPECT_THAT(application.Events(), ElementsAre("connect websocket", "login 0", "disconnect 5"));
}

}  // namespace
}  // namespace device_link
