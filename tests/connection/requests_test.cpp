// The order in which requests reach a device, and their answers.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <future>
#include <thread>

#include "connection/manager.h"
#include "event_log.h"
#include "fake_device.h"

using testing::ElementsAre;
using testing::IsSupersetOf;

namespace {

TEST(Requests, KeepThePagesOrder) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  manager.OpenChannel(1, 2, 5, conn);
  manager.PtzCtrl(7, 2, conn);
  manager.PtzCtrl2(7, 2, 5, 6, conn);
  manager.StopPTZ(2, conn);
  manager.OpenChannel(0, 2, 5, conn);
  ASSERT_TRUE(devices.WaitForRequest("open 2/0"));
  manager.Disconnect(conn);
  ASSERT_TRUE(events.WaitFor("status 9"));
  EXPECT_THAT(devices.Requests(),
              ElementsAre("nat connect3 1.2.3.4:80", "login user:pw", "open 2/1", "ptz 2 7 1 1 0",
                          "ptz 2 7 1 5 6", "ptz 2 0 0 1 0", "shut 2/1", "open 2/0", "shut 2/0",
                          "nat close"));
  EXPECT_THAT(events.Statuses(), ElementsAre(0, 3, 13, 14, 13, 14, 9));
}

TEST(Requests, PausedLiveVideoIsOpenedAgain) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  manager.OpenChannel(1, 4, 0, conn);
  manager.LivePause();
  manager.LiveResume();
  ASSERT_TRUE(events.WaitFor("status 13", 2));
  EXPECT_THAT(devices.Requests(), IsSupersetOf({"open 4/1", "shut 4/1", "open 4/1"}));
}

TEST(Requests, ChannelIsTriedThreeTimes) {
  FakeDevices devices([](const std::string& request) { return request == "open 0/0" ? -1 : 0; });
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  manager.OpenChannel(0, 0, 0, conn);
  ASSERT_TRUE(events.WaitFor("status 13", 3));
  manager.Disconnect(conn);
  ASSERT_TRUE(events.WaitFor("status 9"));
  EXPECT_THAT(events.Statuses(), ElementsAre(0, 3, 13, 13, 13, 14, 9));
}

// The user clicks on while the first camera still doesn't answer. It isn't waited for, and those in
// between aren't contacted, unless they were to do something.
TEST(Requests, FastClicksEndWithTheLastCamera) {
  std::promise<void> cancelled;
  std::shared_future<void> cancel = cancelled.get_future().share();
  FakeDevices devices([&](const std::string& request) {
    if (request == "link connect3 camera1") cancel.wait();
    if (request == "link cancel") cancelled.set_value();
    return 0;
  });
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  const auto show = [&](const std::string& camera) {
    manager.Connect(camera, "user:pw", conn);
    manager.OpenChannel(0, 0, 3, conn);
  };
  show("camera1");
  ASSERT_TRUE(devices.WaitForRequest("camera1"));
  manager.Disconnect(conn);
  show("camera2");
  manager.Disconnect(conn);
  show("camera3");
  manager.StopPTZ(1, conn);
  manager.Disconnect(conn);
  show("camera4");
  ASSERT_TRUE(devices.WaitForRequest("camera4"));
  ASSERT_TRUE(devices.WaitForRequest("open 0/0", 2));
  EXPECT_THAT(
      devices.Requests(),
      ElementsAre("link connect3 camera1", "link cancel", "link close", "link connect3 camera3",
                  "login user:pw", "open 0/0", "ptz 1 0 0 1 0", "shut 0/0", "link close",
                  "link connect3 camera4", "login user:pw", "open 0/0"));
}

// Two requests on the data channel: each answer ends its own channel, the rest ends with the
// connection.
TEST(Requests, DataChannelsEndWithTheirAnswers) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  for (const char* data : {"a", "b", "c"}) manager.SendData(data, conn);
  ASSERT_TRUE(devices.WaitForRequest("send 3 c"));
  devices.Line()->OnVconRecv(reinterpret_cast<void*>(2), "{\"b\":1}");
  ASSERT_TRUE(events.WaitFor("data {\"b\":1}"));
  ASSERT_TRUE(devices.WaitForRequest("end vcon 2"));
  manager.Disconnect(conn);
  ASSERT_TRUE(events.WaitFor("status 9"));
  EXPECT_THAT(devices.Requests(), IsSupersetOf({"vcon RemoteSetup", "send 1 a", "send 2 b",
                                                "end vcon 1", "end vcon 3"}));
}

TEST(Requests, AlarmPicturesArriveInOnePiece) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  manager.PullAlarmmsg(3, 1, 77, conn);
  ASSERT_TRUE(devices.WaitForRequest("alarm 3 1 77"));
  const auto send = [&](long ticket, std::vector<uint8_t> data, size_t total) {
    devices.Line()->OnRecvAlarmMsg({.ticket = ticket, .data = std::move(data)}, total);
  };
  send(76, {'x', 'y'}, 3);  // its end never comes
  for (const uint8_t piece : {'a', 'b', 'c', 'd'}) send(77, {piece}, 4);
  EXPECT_TRUE(events.WaitFor("alarm 77 abcd"));
}

TEST(Requests, SearchReportsEachRecordingAndTheEnd) {
  FakeDevices devices(
      [](const std::string& request) { return request.starts_with("find") ? 2 : 0; });
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.SearchRec(100, 200, 0, conn);  // before the connect: nobody to ask
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  manager.SearchRec(1000, 2000, 4, conn);
  ASSERT_TRUE(events.WaitFor("recordings end"));
  EXPECT_THAT(events.Texts(), ElementsAre("status 0 code 0 window -1", "status 3 code 0 window -1",
                                          "recording 1000 to 1005 type 1",
                                          "recording 1010 to 1015 type 1", "recordings end"));
}

// The window belongs to what was opened in it last.
TEST(Requests, WindowFollowsTheNewestOpening) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long first = manager.CreateConnector();
  const long second = manager.CreateConnector();
  EXPECT_EQ(manager.GetScreenIndex(first), -1);
  EXPECT_EQ(manager.GetScreenIndex(0), -1);
  manager.Connect("first", "user:pw", first);
  manager.OpenChannel(0, 0, 7, first);
  ASSERT_TRUE(events.WaitFor("status 13 code 0 window 7"));
  manager.Connect("second", "user:pw", second);
  manager.OpenChannel(0, 0, 7, second);
  ASSERT_TRUE(events.WaitFor("status 13 code 0 window 7", 2));
  EXPECT_EQ(manager.GetScreenIndex(first), -1);
  EXPECT_EQ(manager.GetScreenIndex(second), 7);
  manager.Disconnect(first);
  EXPECT_TRUE(events.WaitFor("status 9 code 0 window -1"));
  manager.Connect("third", "user:pw", second);
  EXPECT_EQ(manager.GetScreenIndex(second), -1);
  EXPECT_TRUE(events.WaitFor("status 9 code 0 window 7"));
}

TEST(Connections, IdleOnesCostNoTime) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  for (int i = 0; i < 16; ++i) {
    const long conn = manager.CreateConnector();
    manager.Connect("camera", "user:pw", conn);
    manager.OpenChannel(0, 0, i, conn);
  }
  ASSERT_TRUE(events.WaitFor("status 13", 16));
  const auto cpuMicroseconds = [] {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return (usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) * 1'000'000 + usage.ru_utime.tv_usec +
           usage.ru_stime.tv_usec;
  };
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  const auto before = cpuMicroseconds();
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  EXPECT_LT(cpuMicroseconds() - before, 5'000);
}

}  // namespace
