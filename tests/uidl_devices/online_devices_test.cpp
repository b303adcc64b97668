/*
 * Checks how logins turn into online and offline reports, with simulated devices in the same
 * process. Each test gives OnlineDevices a connector, which opens the session, and a Reports
 * object, which queues what it hears until the test asks with Next(). Where no report is expected,
 * a closed session marks the moment to look at the queue. Device and queue are passed by
 * reference, so they are declared before the OnlineDevices and destroyed after it. The last test
 * drives a single OnlineDevice from two threads instead.
 */
#include "uidl_devices/online_devices.h"

#include <gmock/gmock.h>

#include <thread>

#include "media_device.h"

namespace {

using uidl::ConnectResult;
using uidl::OnlineDevices;

constexpr char kUid[] = "ABCDEFGHIJKLMNOPQRST";
const OnlineDevices::Login kLogin{kUid, "admin", "secret"};

struct Report {
  bool online;
  unsigned channels;
  int error;
  bool operator==(const Report&) const = default;
};

class Reports {
 public:
  void operator()(const std::string& uid, bool online, unsigned channels, int error) {
    EXPECT_EQ(uid, kUid);
    const std::lock_guard lock(mutex_);
    reports_.push_back({online, channels, error});
    added_.notify_all();
  }
  // Waits for the next report. Fails the test if none arrives.
  Report Next() {
    std::unique_lock lock(mutex_);
    // The condition is tested before the wait, so a report that came earlier isn't missed. After a
    // timeout the caller gets a zeroed report and goes on to its own comparison.
    if (!added_.wait_for(lock, std::chrono::seconds(60), [this] { return !reports_.empty(); })) {
      ADD_FAILURE() << "no report";
      return {};
    }
    const Report first = reports_.front();
    reports_.pop_front();
    return first;
  }
  bool empty() const {
    const std::lock_guard lock(mutex_);
    return reports_.empty();
  }

 private:
  mutable std::mutex mutex_;
  std::condition_variable added_;
  std::deque<Report> reports_;  // guarded by mutex_
};

// Captures the caller's device, not a copy, so the device must outlive the connector. The stop
// flag is ignored here.
OnlineDevices::Connector ConnectorTo(MediaDevice& device) {
  return [&](const std::string& uid, const std::atomic<bool>&) {
    EXPECT_EQ(uid, kUid);
    return ConnectResult{0, device.Connect()};
  };
}

TEST(OnlineDevices, ReportWhenADeviceComesOnlineAndGoesOffline) {
  for (const unsigned channels : {1u, 4u, 32u}) {
    SCOPED_TRACE(channels);
    MediaDevice device({.channels = channels, .poorLink = true});
    Reports reports;
    OnlineDevices devices(ConnectorTo(device), std::ref(reports));

    devices.StartConnecting(kLogin);
    EXPECT_EQ(reports.Next(), (Report{true, channels, 0}));
    EXPECT_EQ(device.CountLoggedInChannels(), channels);
    devices.StartConnecting(kLogin);  // known already: no second report

    device.End(uidl::kClosedByRemote);
    EXPECT_EQ(reports.Next(), (Report{false, channels, uidl::kClosedByRemote}));
    ASSERT_TRUE(device.WaitForClosedSessions(1));
    EXPECT_TRUE(reports.empty());

    // After the offline report, the same login must connect afresh instead of counting as known.
    devices.StartConnecting(kLogin);
    EXPECT_EQ(reports.Next(), (Report{true, channels, 0}));
  }
}

TEST(OnlineDevices, DoNotReportADeviceThatRefusesTheLogin) {
  const struct {
    const char* name;
    DeviceSetup device;
  } cases[] = {
      {"other password", {.password = "other"}},
      {"no channels", {.channels = 0}},
      {"more channels than a session has", {.channels = 33}},
      {"one channel locked", {.channels = 4, .lockedChannel = 2}},
  };
  for (const auto& [name, setup] : cases) {
    SCOPED_TRACE(name);
    MediaDevice device(setup);
    Reports reports;
    OnlineDevices devices(ConnectorTo(device), std::ref(reports));
    devices.StartConnecting(kLogin);
    EXPECT_TRUE(device.WaitForClosedSessions(1));
    EXPECT_TRUE(reports.empty());
  }
}

TEST(OnlineDevices, TwoParallelChecksGiveOneReport) {
  MediaDevice first({.channels = 2});
  MediaDevice second({.channels = 2});
  std::atomic<int> checks = 0;
  Reports reports;
  OnlineDevices devices(
      [&](const std::string&, const std::atomic<bool>&) {
        // Each call takes its own number, 1 or 2. Call 1 sleeps while the counter is 1, and goes
        // on at once if call 2 has already raised it. The two calls use separate devices, so both
        // can get a session.
        const int check = ++checks;
        checks.notify_all();
        if (check == 1) checks.wait(1);  // both checks begin before one ends
        return ConnectResult{0, (check == 1 ? first : second).Connect()};
      },
      std::ref(reports));
  devices.StartConnecting(kLogin);
  devices.StartConnecting(kLogin);
  EXPECT_EQ(reports.Next(), (Report{true, 2, 0}));
}

TEST(OnlineDevices, CanBeDisconnectedAtOnceInEveryState) {
  MediaDevice silent({.silent = true});
  MediaDevice online({});
  Reports reports;
  std::atomic<bool> isConnecting = false;
  {
    // The inner block destroys all three before the checks: one logged in, one with a session but
    // no answer, one still connecting. The last connector returns only when its stop flag is set,
    // so the destructor must set it or the test hangs.
    OnlineDevices connected(ConnectorTo(online), std::ref(reports));
    OnlineDevices unanswered(ConnectorTo(silent), std::ref(reports));
    OnlineDevices unreachable(
        [&](const std::string&, const std::atomic<bool>& stop) {
          isConnecting = true;
          isConnecting.notify_all();
          while (!stop) std::this_thread::yield();
          return ConnectResult{uidl::kRemoteTimeout, nullptr};
        },
        std::ref(reports));
    for (OnlineDevices* devices : {&connected, &unanswered, &unreachable})
      devices->StartConnecting(kLogin);
    EXPECT_EQ(reports.Next(), (Report{true, 1, 0}));
    // Without this wait, the destructor could run before the connector was entered.
    isConnecting.wait(false);
  }
  EXPECT_TRUE(silent.WaitForClosedSessions(1));
  EXPECT_TRUE(online.WaitForClosedSessions(1));
  EXPECT_TRUE(reports.empty());
}

// A device handles one message at a time.
TEST(DeviceChannel, SendsOneMessageAtATime) {
  constexpr int kMessages = 50;
  MediaDevice device({});
  uidl::OnlineDevice online(kUid, device.Connect(), {});
  ASSERT_EQ(online.LogIn(0, {"admin", "secret"}, std::chrono::seconds(60)), 0);
  std::atomic<int> failures = 0;
  // channel(0) is called once, and both threads send through the channel it returned.
  const auto moveCamera = [&, channel = online.channel(0)] {
    for (int i = 0; i < kMessages; ++i) failures += channel->MoveCamera(2, 5) != 0;
  };
  std::thread otherThread(moveCamera);
  moveCamera();
  otherThread.join();
  EXPECT_EQ(failures, 0);
  EXPECT_EQ(device.Received().size(), 2u * kMessages);
  // Both threads send the same message, so either may be first. The argument 2 is expected as byte
  // 6, and 5 unchanged.
  EXPECT_EQ(device.Received()[0], (MediaDevice::IOCtrl{0, 0x1001, {6, 5, 0, 0, 0, 0, 0, 0}}));
}

}  // namespace
