// Tests the order in which requests reach a device, and the device's answers.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <future>
#include <thread>

#include "base/bytes.h"
#include "connection/manager.h"
#include "event_log.h"
#include "fake_device.h"

using testing::AnyOf;
using testing::Contains;
using testing::ElementsAre;
using testing::IsSupersetOf;
using testing::Not;

namespace {

TEST(Requests, AreCarriedOutInOrder) {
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
  ASSERT_TRUE(events.WaitFor("status 13", 2));
  manager.Disconnect(conn);
  ASSERT_TRUE(events.WaitFor("status 9"));
  ASSERT_TRUE(devices.WaitForRequest("nat close"));
  EXPECT_THAT(devices.Requests(),
              ElementsAre("nat connect3 1.2.3.4:80", "login user:pw", "open 2/1", "ptz 2 7 1 1 0",
                          "ptz 2 7 1 5 6", "ptz 2 0 0 1 0", "shut 2/1", "open 2/0", "shut 2/0",
                          "nat close"));
  EXPECT_THAT(events.Statuses(), ElementsAre(0, 3, 13, 14, 13, 14, 9));
}

// A user who clicks from channel to channel only wants to see the last one.
TEST(Requests, OnlyTheLastClickedChannelIsOpened) {
  std::promise<void> opened;
  const auto isOpened = opened.get_future().share();
  FakeDevices devices([&](const std::string& request) {
    if (request == "open 0/0") isOpened.wait();
    return 0;
  });
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  manager.OpenChannel(0, 0, 0, conn);
  ASSERT_TRUE(devices.WaitForRequest("open 0/0"));
  for (int channel = 1; channel < 5; ++channel) manager.OpenChannel(0, channel, 0, conn);
  opened.set_value();
  ASSERT_TRUE(devices.WaitForRequest("open 4/0"));
  EXPECT_THAT(devices.Requests(), ElementsAre("nat connect3 1.2.3.4:80", "login user:pw",
                                              "open 0/0", "shut 0/0", "open 4/0"));
}

TEST(Requests, PausedLiveVideoIsOpenedAgain) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  manager.OpenChannel(1, 4, 0, conn);
  for (int i = 0; i < 2; ++i) manager.LivePause();
  manager.LiveResume();
  ASSERT_TRUE(events.WaitFor("status 13", 2));
  EXPECT_THAT(devices.Requests(), IsSupersetOf({"open 4/1", "shut 4/1", "open 4/1"}));
}

TEST(Requests, OpeningAChannelIsTriedThreeTimes) {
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

// The user switches to a second and then to a third camera while the first one doesn't answer. The
// second camera must still receive the request to stop its motors, but its video must not be
// opened.
TEST(Requests, DisconnectedDeviceDoesntDelayTheNextOne) {
  std::promise<void> cancelled, loggedIn;
  const auto isCancelled = cancelled.get_future().share();
  const auto isLoggedIn = loggedIn.get_future().share();
  FakeDevices devices([&](const std::string& request) {
    if (request == "link connect3 silent") isCancelled.wait();
    if (request == "login slow:pw") isLoggedIn.wait();
    return 0;
  });
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  const auto show = [&](const std::string& camera, const std::string& verify, int channel) {
    manager.Connect(camera, verify, conn);
    manager.OpenChannel(0, channel, 3, conn);
    EXPECT_TRUE(events.WaitFor("status 0", channel));
  };
  show("silent", "user:pw", 1);
  ASSERT_TRUE(devices.WaitForRequest("silent"));
  show("busy", "slow:pw", 2);
  ASSERT_TRUE(devices.WaitForRequest("login slow"));
  manager.StopPTZ(2, conn);
  show("last", "user:pw", 3);
  ASSERT_TRUE(devices.WaitForRequest("open 3/0"));
  EXPECT_TRUE(devices.WaitForRequest("link cancel"));
  loggedIn.set_value();
  EXPECT_TRUE(devices.WaitForRequest("ptz 2 0 0 1 0"));
  EXPECT_TRUE(devices.WaitForRequest("link close"));
  cancelled.set_value();
  EXPECT_TRUE(devices.WaitForRequest("link close", 2));
  EXPECT_THAT(devices.Requests(), Not(Contains(AnyOf("open 1/0", "open 2/0"))));
  ASSERT_TRUE(events.WaitFor("status 13"));
  EXPECT_THAT(events.Statuses(), ElementsAre(0, 0, 0, 3, 13));
}

// An answer closes the data channel of its request. The other data channels are closed with the
// connection.
TEST(Requests, DataChannelsAreClosedAfterTheirAnswers) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  for (const char* data : {"a", "b", "c"}) manager.SendData(data, conn);
  ASSERT_TRUE(devices.WaitForRequest("send 3 c"));
  devices.GetDeviceEvents()->OnVconRecv(reinterpret_cast<void*>(2), "{\"b\":1}");
  ASSERT_TRUE(events.WaitFor("data {\"b\":1}"));
  ASSERT_TRUE(devices.WaitForRequest("end vcon 2"));
  manager.Disconnect(conn);
  ASSERT_TRUE(devices.WaitForRequest("nat close"));
  EXPECT_THAT(devices.Requests(), IsSupersetOf({"vcon RemoteSetup", "send 1 a", "send 2 b",
                                                "end vcon 1", "end vcon 3"}));
}

// A device supports only a few data channels, and recordings need some of them.
TEST(Requests, OldestUnansweredDataChannelsAreClosed) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  for (int i = 0; i < 20; ++i) manager.SendData("a", conn);
  ASSERT_TRUE(devices.WaitForRequest("send 20 a"));
  EXPECT_THAT(devices.Requests(), IsSupersetOf({"end vcon 1", "end vcon 4"}));
  EXPECT_THAT(devices.Requests(), Not(Contains("end vcon 5")));
}

// An answer is also reported if it is incomplete because the device closes the data channel or
// stops sending.
TEST(Requests, FragmentsOfAnswersAreJoined) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  for (int i = 0; i < 3; ++i) manager.SendData("a", conn);
  ASSERT_TRUE(devices.WaitForRequest("send 3 a"));
  const auto vcon = [](uintptr_t number) { return reinterpret_cast<void*>(number); };
  const auto deviceEvents = devices.GetDeviceEvents();
  deviceEvents->OnVconRecv(vcon(1), "{\"a\":");
  deviceEvents->OnVconRecv(vcon(2), "[1,");
  deviceEvents->OnVconRecv(vcon(3), "{\"half");
  deviceEvents->OnVconRecv(vcon(1), "1}");
  deviceEvents->OnVconRecv(vcon(2), "2");
  for (const uintptr_t closed : {1, 2}) deviceEvents->OnVconClosed(vcon(closed));
  ASSERT_TRUE(events.WaitFor("data", 3));
  const auto texts = events.Texts();
  EXPECT_THAT(std::vector(texts.end() - 3, texts.end()),
              ElementsAre("data {\"a\":1}", "data [1,2", "data {\"half"));
  EXPECT_TRUE(devices.WaitForRequest("end vcon", 3));
}

TEST(Requests, FileOperationsUseTheirOwnDataChannel) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  EXPECT_EQ(manager.OperateDeviceFile(1, 2, "name", conn), -1);
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  std::string request("\0\0\0\1\0\0\1\2name", 12);
  request.resize(264);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(manager.OperateDeviceFile(1, 258, "name", conn), 0);
  ASSERT_TRUE(devices.WaitForRequest("send 1 " + request, 2));
  devices.GetDeviceEvents()->OnVconRecv(reinterpret_cast<void*>(1), "done");
  EXPECT_TRUE(events.WaitFor("file data done"));
  EXPECT_THAT(devices.Requests(), Contains("vcon ke_trans_file").Times(1));
}

// The talk functions wait for the device and return its result. Other functions return whether the
// request was accepted.
TEST(Requests, ReturnTheResultsOfTheDevice) {
  FakeDevices devices([](const std::string& request) {
    return request.starts_with("call") ? 5 : request == "hang up" ? 6 : request == "say a" ? 7 : 0;
  });
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  const auto results = [&] {
    return std::vector<int>{manager.Call(1, conn),
                            manager.HangUp(conn),
                            manager.SendAudioPacket({.data = base::AsBytes("a")}, conn),
                            manager.PtzCtrl(1, 0, conn),
                            manager.StopPTZ(0, conn),
                            manager.GetStreamNo(conn),
                            manager.StartRecord("", conn)};
  };
  EXPECT_THAT(results(), ElementsAre(-1, -1, -1, -1, -1, 0, 0));
  manager.Connect("1.2.3.4:554", "user:pw", conn);
  ASSERT_TRUE(events.WaitFor("status 3"));
  EXPECT_THAT(results(), ElementsAre(5, 6, 7, 0, 0, 1, 1));
  EXPECT_EQ(manager.GetStreamNo(0), -1);
  EXPECT_EQ(manager.GetNetWorkSpeed(0), -1);
}

TEST(Requests, FragmentsOfAlarmPicturesAreJoined) {
  FakeDevices devices;
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  manager.PullAlarmmsg(3, 1, 77, conn);
  ASSERT_TRUE(devices.WaitForRequest("alarm 3 1 77"));
  const auto send = [&](long ticket, std::vector<uint8_t> data, size_t total) {
    devices.GetDeviceEvents()->OnRecvAlarmMsg({.ticket = ticket, .data = std::move(data)}, total);
  };
  send(76, {'x', 'y'}, 3);  // the end of this picture never arrives
  for (const uint8_t fragment : {'a', 'b', 'c', 'd'}) send(77, {fragment}, 4);
  EXPECT_TRUE(events.WaitFor("alarm 77 abcd"));
}

TEST(Requests, SearchReportsEachRecordingAndTheEnd) {
  FakeDevices devices(
      [](const std::string& request) { return request.starts_with("find") ? 2 : 0; });
  EventLog events;
  ConnectManager2 manager(events, devices.MakeEnvironment());
  const long conn = manager.CreateConnector();
  manager.SearchRec(100, 200, 0, conn);  // ignored, because there is no device yet
  manager.Connect("1.2.3.4:80", "user:pw", conn);
  manager.SearchRec(1000, 2000, 4, conn);
  ASSERT_TRUE(events.WaitFor("recordings end"));
  EXPECT_THAT(events.Texts(), ElementsAre("status 0 code 0 window -1", "status 3 code 0 window -1",
                                          "recording 1000 to 1005 type 1",
                                          "recording 1010 to 1015 type 1", "recordings end"));
}

// A window shows the connection that was opened in it last.
TEST(Requests, WindowBelongsToTheConnectionOpenedLast) {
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

TEST(Connections, UseNoProcessorTimeWhileIdle) {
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
