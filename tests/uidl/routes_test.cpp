// Tests the routes to a simulated device that is reached with the help of simulated servers.
#include <gtest/gtest.h>

#include <condition_variable>
#include <filesystem>
#include <list>
#include <mutex>
#include <thread>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/settings.h"
#include "base/udp.h"
#include "test_devices/uidl_servers.h"
#include "uidl/connect/connect_attempt.h"
#include "uidl/connect/port_search.h"

namespace uidl {
namespace {

constexpr ConnectTimeouts kTimeouts{.lan = std::chrono::seconds(5),
                                    .p2p = std::chrono::seconds(10),
                                    .total = std::chrono::seconds(10),
                                    .session = std::chrono::seconds(5)};

using test_devices::UidlDevice;
using test_devices::UidlServers;

class Echo final : public ChannelSink {
 public:
  void OnMessage(std::span<const uint8_t>) override { Count(); }
  void OnSessionEnd(SessionStatus) override {}

  // Sends a message and waits until the device returns it.
  bool ReceivesEcho(Session& session) {
    std::unique_lock lock(mutex_);
    const int before = count_;
    session.Write(0, base::AsBytes("hello"));
    return changed_.wait_for(lock, std::chrono::seconds(20), [&] { return count_ > before; });
  }

 private:
  void Count() {
    const std::lock_guard lock(mutex_);
    ++count_;
    changed_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  int count_ = 0;  // guarded by mutex_
};

class Routes : public testing::Test {
 protected:
  void Connect(const UidlServers::Options& options) {
    servers_.emplace(device_, options);
    servers_->MakeClientsUseServers();
    const ConnectResult result = uidl::Connect(UidlDevice::kUid, kTimeouts, stop_);
    result_ = result.result;
    session_ = result.session;
    if (session_) session_->TurnOnChannel(0, echo_);
  }

  UidlDevice device_{
      [this](uint8_t channel, std::string_view message) { device_.Send(channel, message); }};
  std::optional<UidlServers> servers_;
  std::atomic<bool> stop_ = false;
  int result_ = 0;
  Echo echo_;
  std::shared_ptr<Session> session_;
};

TEST_F(Routes, HolePunchingOpensADirectRoute) {
  Connect({.punch = true});
  ASSERT_TRUE(session_);
  EXPECT_STREQ(session_->routeName(), "P2P");
  EXPECT_FALSE(session_->HasOldDevice());
  EXPECT_TRUE(echo_.ReceivesEcho(*session_));
  EXPECT_EQ(servers_->WaitForConnectResult(), 0);
}

TEST_F(Routes, HolePunchingFindsThePortIfOneRouterChangesPorts) {
  for (const bool deviceChangesPort : {true, false}) {
    Connect({.punch = true,
             .deviceChangesPort = deviceChangesPort,
             .clientChangesPort = !deviceChangesPort});
    ASSERT_TRUE(session_);
    EXPECT_STREQ(session_->routeName(), "P2P");
    EXPECT_TRUE(echo_.ReceivesEcho(*session_));
    session_.reset();
  }
}

TEST_F(Routes, SessionChangesFromTheRelayToADirectRoute) {
  Connect({.relay = true});
  ASSERT_TRUE(session_);
  EXPECT_STREQ(session_->routeName(), "RLY");
  EXPECT_FALSE(session_->HasOldDevice());
  EXPECT_TRUE(echo_.ReceivesEcho(*session_));
  EXPECT_EQ(servers_->WaitForConnectResult(), 0);

  servers_->StartPunching();
  const auto end = base::Clock::now() + std::chrono::seconds(20);
  while (std::string_view(session_->routeName()) != "P2P" && base::Clock::now() < end) {
    std::this_thread::sleep_for(base::milliseconds(10));
  }
  EXPECT_STREQ(session_->routeName(), "P2P");
  EXPECT_TRUE(echo_.ReceivesEcho(*session_));
}

TEST_F(Routes, TcpRelayIsUsedIfUdpIsBlocked) {
  Connect({.relay = true, .overTcp = true});
  ASSERT_TRUE(session_);
  EXPECT_STREQ(session_->routeName(), "RLY");
  EXPECT_TRUE(echo_.ReceivesEcho(*session_));
  EXPECT_EQ(servers_->WaitForConnectResult(), 0);
  session_.reset();
  EXPECT_TRUE(device_.WaitForCommand(0x0417));
}

TEST_F(Routes, OlderDevicesAreReachedByHolePunchingAndRelay) {
  device_.ActAsOldVersion();
  Connect({.punch = true, .oldDevice = true});
  ASSERT_TRUE(session_);
  EXPECT_STREQ(session_->routeName(), "P2P");
  EXPECT_TRUE(session_->HasOldDevice());
  EXPECT_TRUE(echo_.ReceivesEcho(*session_));
  session_.reset();

  Connect({.relay = true, .deviceChangesPort = true, .oldDevice = true});
  ASSERT_TRUE(session_);
  EXPECT_STREQ(session_->routeName(), "RLY");
  EXPECT_TRUE(echo_.ReceivesEcho(*session_));
}

TEST_F(Routes, OlderDevicesAreReachedOverARelayAfterHolePunchingHasFailed) {
  device_.ActAsOldVersion();
  servers_.emplace(device_, UidlServers::Options{.relay = true, .oldDevice = true});
  servers_->MakeClientsUseServers();
  const ConnectTimeouts timeouts{.lan = std::chrono::seconds(0),
                                 .p2pBeforeRelay = base::milliseconds(200)};
  session_ = uidl::Connect(UidlDevice::kUid, timeouts, stop_).session;
  ASSERT_TRUE(session_);
  EXPECT_EQ(ntohs(session_->destination().sin_port), base::settings().uidlMasterPort);
}

// The form of the log-in depends on the device's version.
TEST_F(Routes, TcpRelayAlsoReportsTheVersionOfOlderDevices) {
  device_.ActAsOldVersion();
  UidlServers servers(device_, {.relay = true, .overTcp = true, .oldDevice = true});
  servers.MakeClientsUseServers();
  const auto endpoint = Endpoint::Start({});
  const auto attempt =
      ConnectAttempt::Start(endpoint, {UidlDevice::kUid, kTimeouts, {.usesOnlyTcpRelays = true}},
                            endpoint->ReserveSessionSlot());
  EXPECT_EQ(attempt->WaitForResult(stop_), 0);
  EXPECT_EQ(attempt->link()->peerVersion(), 0x010D0104u);
  attempt->Close();
}

// An older device can't distinguish two sessions behind a relay.
TEST_F(Routes, SecondRelayedSessionWithAnOlderDeviceIsRefused) {
  device_.ActAsOldVersion();
  Connect({.relay = true, .deviceChangesPort = true, .oldDevice = true});
  ASSERT_TRUE(session_);
  const ConnectTimeouts timeouts{.lan = std::chrono::seconds(0), .total = std::chrono::seconds(1)};
  EXPECT_EQ(uidl::Connect(UidlDevice::kUid, timeouts, stop_).result, -42);
  EXPECT_TRUE(echo_.ReceivesEcho(*session_));
}

// Each attempt to connect takes a while to fail, so the test runs all of them at the same time.
TEST_F(Routes, ConnectFailsWithTheErrorThatTheServersReport) {
  std::list<UidlServers> servers;
  std::vector<std::pair<std::shared_ptr<ConnectAttempt>, int>> attempts;
  for (const bool overTcp : {false, true}) {
    for (const auto& [answer, result] : {std::pair(0x0227, -90), std::pair(0x0229, -64)}) {
      servers.emplace_back(device_, UidlServers::Options{.overTcp = overTcp, .answer = answer});
      servers.back().MakeClientsUseServers();
      const auto endpoint = Endpoint::Start({});
      attempts.emplace_back(ConnectAttempt::Start(endpoint, {UidlDevice::kUid, kTimeouts, {}},
                                                  endpoint->ReserveSessionSlot()),
                            result);
    }
  }
  for (const auto& [attempt, result] : attempts) {
    EXPECT_EQ(attempt->WaitForResult(stop_), result);
    EXPECT_EQ(servers.front().WaitForConnectResult(), result);
    attempt->Close();
    servers.pop_front();
  }
}

// Two servers report the public port of this machine. The router's type depends on whether they
// report the same port. But if the router is known to block UDP, two equal ports don't change its
// type.
TEST(PublicAddresses, ShowTheTypeOfTheRouter) {
  for (const auto& [port, isBlocked, router] :
       {std::tuple(1, false, kKeepsPort), std::tuple(2, false, kChangesPort),
        std::tuple(1, true, kBlocksDatagrams)}) {
    PublicAddresses addresses;
    if (isBlocked) addresses.SetDatagramsBlocked();
    addresses.AddAddress(*base::ParseIpv4("127.0.0.1", 1));
    addresses.AddAddress(*base::ParseIpv4("127.0.0.1", port));
    EXPECT_EQ(addresses.routerType(), router);
  }
}

// A new public IP address means another router. Each of the two servers reports the change.
TEST(PublicAddresses, ResetTheRouterTypeWhenTheNetworkChanges) {
  PublicAddresses addresses;
  for (const uint16_t port : {1, 2}) addresses.AddAddress(*base::ParseIpv4("203.0.113.1", port));
  ASSERT_EQ(addresses.routerType(), kChangesPort);
  for (int server = 0; server < 2; ++server) {
    const sockaddr_in newAddress = *base::ParseIpv4("203.0.113.2", 1);
    addresses.ClearIfNetworkChanged(newAddress);
    addresses.AddAddress(newAddress);
  }
  EXPECT_EQ(addresses.routerType(), kKeepsPort);
}

size_t CountDescriptors() {
  const std::filesystem::directory_iterator descriptors("/proc/self/fd");
  return std::distance(begin(descriptors), end(descriptors));
}

// The number of open sockets in a process is limited, and many searches can run at the same time.
TEST(PortSearch, SharesItsPortsWithOtherSearches) {
  const auto endpoint = Endpoint::Start({});
  const base::UdpSocket device;
  const std::vector<sockaddr_in> addresses{*base::ParseIpv4("127.0.0.1", device.port())};
  const Message punch(MSG_KNOCK, kToPeer, 44);
  const size_t initialCount = CountDescriptors();
  std::list<PortSearch> searches;
  for (int i = 0; i < 4; ++i) searches.emplace_back(endpoint).OfferPorts(addresses, punch);
  const auto waitForDescriptors = [&](auto isEnough) {
    const auto end = base::Clock::now() + std::chrono::seconds(20);
    while (!isEnough(CountDescriptors() - initialCount) && base::Clock::now() < end) {
      std::this_thread::sleep_for(base::milliseconds(10));
    }
    return CountDescriptors() - initialCount;
  };
  EXPECT_GT(waitForDescriptors([](size_t count) { return count > 200; }), 200u);
  std::this_thread::sleep_for(base::milliseconds(100));
  EXPECT_LT(CountDescriptors() - initialCount, 300u);
  for (PortSearch& search : searches) search.StopHolePunching();
  EXPECT_LT(waitForDescriptors([](size_t count) { return count < 10; }), 10u);
}

}  // namespace
}  // namespace uidl
