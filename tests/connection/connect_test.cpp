// Tests which device library a connection uses, and how it handles the results.
#include <gmock/gmock.h>

#include <future>

#include "connection/manager.h"
#include "event_log.h"
#include "fake_device.h"
#include "frames.h"

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAre;

namespace {

constexpr int kUseOtherLibrary = -12;
constexpr int kLinkFailure = -13;

TEST(Connect, UsesTheRightDeviceLibrary) {
  struct Case {
    std::string connstr;
    std::string verify;
    std::map<std::string, int> results;  // the results of requests; 0 for all others
    // The expected requests. The first word is "link" for the library p2p_link, and "nat" for
    // device_link.
    std::vector<std::string> requests;
    int status;
  };
  const Case cases[] = {
      // Only device_link can connect to devices with long ids. These devices accept no token, so
      // the login contains an empty user and password.
      {"0123456789abcdef0123", "token", {}, {"nat connect3 0123456789abcdef0123", "login :"}, 3},
      {"0123456789abcdef",
       "user:pw",
       {{"nat connect3 0123456789abcdef", -1}},
       {"nat connect3 0123456789abcdef", "nat close"},
       2},

      {"short",
       "token",
       {{"link connect2 short token", kUseOtherLibrary}},
       {"link connect2 short token", "link close", "nat connect2 short token"},
       3},
      {"short",
       "token",
       {{"link connect2 short token", kLinkFailure}},
       {"link connect2 short token", "link close"},
       2},
      {"short",
       "user:pw:ignored",
       {{"link connect3 short", 1}},
       {"link connect3 short", "login user:pw"},
       3},
      {"1.2.3.4:10000",
       "user:pw",
       {{"link connect3 1.2.3.4:10000", kLinkFailure}, {"login user:pw", 1}},
       {"link connect3 1.2.3.4:10000", "link close", "nat connect3 1.2.3.4:10000", "login user:pw",
        "nat close"},
       11},

      {"1.2.3.4:80",
       "user:pw",
       {{"login user:pw", 2}},
       {"nat connect3 1.2.3.4:80", "login user:pw", "nat close"},
       10},
      // p2p_link can't connect to port 554. Therefore device_link is used, but only if the page has
      // sent a user and a password instead of a token.
      {"1.2.3.4:554", "user:", {}, {"link close", "nat connect3 1.2.3.4:554", "login user:"}, 3},
      {"1.2.3.4:554", "token", {}, {"link close"}, 2},
  };
  for (const Case& testCase : cases) {
    SCOPED_TRACE(testCase.connstr + " " + testCase.verify);
    FakeDevices devices([&](const std::string& request) {
      const auto result = testCase.results.find(request);
      return result == testCase.results.end() ? 0 : result->second;
    });
    EventLog events;
    ConnectManager2 manager(events, devices.MakeEnvironment());
    manager.Connect(testCase.connstr, testCase.verify, manager.CreateConnector());
    ASSERT_TRUE(events.WaitFor("status " + std::to_string(testCase.status)));
    ASSERT_TRUE(devices.WaitForRequest("", testCase.requests.size()));
    EXPECT_THAT(events.Statuses(), ElementsAre(0, testCase.status));
    EXPECT_THAT(devices.Requests(), ElementsAreArray(testCase.requests));
  }
}

TEST(Connect, NextDeviceGetsNoRequestsOfThePreviousOne) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("short", "token of the first", conn);
  ASSERT_TRUE(events.WaitFor("status 3"));
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  ASSERT_TRUE(events.WaitFor("status 3", 2));
  ASSERT_TRUE(devices.WaitForRequest("link close"));
  EXPECT_THAT(devices.Requests(),
              UnorderedElementsAre("link connect2 short token of the first", "link close",
                                   "nat connect3 1.2.3.4:80", "login user:pw"));
  EXPECT_THAT(events.Statuses(), ElementsAre(0, 3, 9, 0, 3));
}

// The connection to the first device is lost while an event function is still running, so the loss
// can't be reported yet. Meanwhile, the page switches to another device.
TEST(Connect, LossOfThePreviousDeviceIsntReported) {
  struct SlowLog : EventLog {
    void OnVconData(long conn, std::string_view data) override {
      EventLog::OnVconData(conn, data);
      mayContinue.get_future().wait();
    }
    std::promise<void> mayContinue;
  } events;
  FakeDevices devices;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  ASSERT_TRUE(events.WaitFor("status 3"));
  devices.GetDeviceEvents()->OnVconRecv(nullptr, "slow");
  ASSERT_TRUE(events.WaitFor("data slow"));
  devices.GetDeviceEvents()->OnDisconnect(5);
  manager.Disconnect(conn);
  const auto handlerFinished =
      std::async(std::launch::async, [&] { manager.WaitForRunningEventHandler(conn); });
  EXPECT_EQ(handlerFinished.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
  manager.Connect("1.2.3.4:81", "user:pw", conn);
  events.mayContinue.set_value();
  ASSERT_TRUE(events.WaitFor("status 3", 2));
  EXPECT_THAT(events.Statuses(), ElementsAre(0, 3, 9, 0, 3));
}

// The page disconnects while an event function is handling a picture, a playback time or the end of
// a download.
TEST(Connect, DisconnectCanWaitForTheRunningEvent) {
  struct SlowLog : EventLog {
    void OnPicture(long, int, const connection::Picture&) override { BlockUntilReleased(); }
    void OnPlaybackTimeUpdate(long, uint64_t, long) override { BlockUntilReleased(); }
    void OnLoadDownProgressUpdate(long, uint64_t, long) override { BlockUntilReleased(); }
    void BlockUntilReleased() {
      started.set_value();
      mayContinue.get_future().wait();
    }
    std::promise<void> started;
    std::promise<void> mayContinue;
  };
  const SentFrame picture = MakeVideo({.frames = 1})[0];
  const SentFrame endMarker{
      .data = {0, 0, 0, 1, 0, 0, 0, 0}, .type = connection::kVideo, .codec = "H264"};
  for (const std::string stream : {"live", "playback", "download"}) {
    SCOPED_TRACE(stream);
    SlowLog events;
    FakeDevices devices;
    ConnectManager2 manager(events, devices.MakeEnvironment());
    const long conn = manager.CreateConnector();
    manager.Connect("1.2.3.4:80", "user:pw", conn);
    if (stream == "live") {
      manager.OpenChannel(0, 0, 0, conn);
      ASSERT_TRUE(events.WaitFor("status 13"));
      devices.GetDeviceEvents()->OnRecvFrame(picture.AsDeviceFrame());
    } else if (stream == "playback") {
      manager.StartPlayback(1000, 2000, 0, 0, conn);
      ASSERT_TRUE(devices.WaitForRequest("continue"));
      devices.GetDeviceEvents()->OnRecvRecFrame(picture.AsDeviceFrame());
    } else {
      manager.StartRecord("/no such folder/download.mov", conn);
      manager.DownloadStartPlayback(1000, 2000, 0, conn);
      ASSERT_TRUE(devices.WaitForRequest("continue"));
      devices.GetDeviceEvents()->OnRecvRecFrame(endMarker.AsDeviceFrame());
    }
    events.started.get_future().wait();
    manager.Disconnect(conn);
    const auto handlerFinished =
        std::async(std::launch::async, [&] { manager.WaitForRunningEventHandler(conn); });
    EXPECT_EQ(handlerFinished.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    events.mayContinue.set_value();
  }
}

// A device that refuses the password closes the link before the refusal is known.
TEST(Connect, RefusedLoginIsntReportedAsLoss) {
  FakeDevices* devicesPointer = nullptr;
  FakeDevices devices([&](const std::string& request) {
    if (!request.starts_with("login")) return 0;
    devicesPointer->GetDeviceEvents()->OnDisconnect(5);
    return 2;
  });
  devicesPointer = &devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:wrong", conn);
  ASSERT_TRUE(events.WaitFor("status 10"));
  manager.Disconnect(conn);
  manager.Connect("1.2.3.4:80", "user:wrong", conn);
  ASSERT_TRUE(events.WaitFor("status 10", 2));
  EXPECT_THAT(events.Statuses(), ElementsAre(0, 10, 0, 10));
}

TEST(Connect, LogContainsTheStepsButNoPassword) {
  FakeDevices devices([](const std::string& request) {
    return request.starts_with("link") ? kLinkFailure : request.starts_with("login") ? 2 : 0;
  });
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  testing::internal::CaptureStderr();
  manager.Connect("camera", "user:hidden", manager.CreateConnector());
  EXPECT_TRUE(events.WaitFor("status 10"));
  const std::string log = testing::internal::GetCapturedStderr();
  for (const char* line : {"KEConnect VURUD mP2p->connect3 end ret=-13 mDeviceID:camera",
                           "KEConnect  Old P2P mP2p->connect3 ret=0 mDeviceID:camera",
                           "KEConnect loginP2P ret=2 mDeviceID:camera",
                           "KEConnect::DoConnect NET_STATUS_AUTHOFAIL password error"}) {
    EXPECT_THAT(log, HasSubstr(line));
  }
  EXPECT_THAT(log, Not(HasSubstr("hidden")));
}

TEST(Connect, LossIsReportedWithItsReason) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  ASSERT_TRUE(events.WaitFor("status 3"));
  for (const int reason : {3, 5, -11, 4, -10}) devices.GetDeviceEvents()->OnDisconnect(reason);
  ASSERT_TRUE(events.WaitFor("code -10"));
  EXPECT_THAT(events.Texts(),
              ElementsAre("status 0 code 0 window -1", "status 3 code 0 window -1",
                          "status 8 code 5 window -1", "status 8 code -11 window -1",
                          "status 12 code 4 window -1", "status 12 code -10 window -1"));
}

}  // namespace
