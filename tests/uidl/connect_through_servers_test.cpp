// Tests a device and a client of this library that connect through a simulated master server, and
// the device's log-in to this server.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <list>
#include <thread>

#include "simulated_master.h"
#include "test_devices/uidl_wire.h"
#include "uidl.h"
#include "uidl/connect/connect_attempt.h"
#include "uidl/device/device.h"
#include "uidl_device.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr char kUid[] = "MEETINGDEVICE0000001";
const std::atomic<bool> kNoStop = false;

std::span<const uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// A TCP session that ignores everything it receives and sends no answers.
class SilentSession final : public test_devices::Session {
 public:
  explicit SilentSession(test_devices::Link& link) : Session(link) {}

 private:
  size_t ConsumeMessage(std::string_view received) override { return received.size(); }
};

class DeviceClientAndServer : public testing::Test {
 protected:
  ~DeviceClientAndServer() override {
    Close();
    device_.reset();
  }

  void LogIn(bool overTcp = false) { LogIn(overTcp, server_.EndpointOptions()); }
  void LogIn(bool overTcp, const Endpoint::Options& options) {
    deviceEndpoint_ = Endpoint::Start(options);
    device_.emplace(deviceEndpoint_, SessionAcceptor::Options{.uid = kUid});
    device_->StartLogin({.uid = kUid, .usesOnlyTcp = overTcp},
                        {.onState = [this](int state, int error) {
                          const std::lock_guard lock(mutex_);
                          states_.emplace_back(state, error);
                          changed_.notify_all();
                        }});
  }
  bool WaitForState(int state) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, seconds(30), [&] {
      return std::ranges::any_of(states_, [&](const auto& entry) { return entry.first == state; });
    });
  }

  int Connect(ConnectTimeouts timeouts = {.lan = seconds(0), .total = seconds(20)},
              ConnectOptions options = {}) {
    Close();
    if (!clientEndpoint_) clientEndpoint_ = Endpoint::Start(server_.EndpointOptions());
    attempt_ = ConnectAttempt::Start(clientEndpoint_, {kUid, timeouts, options},
                                     clientEndpoint_->ReserveSessionSlot());
    return attempt_->WaitForResult(kNoStop);
  }
  void Close() {
    if (attempt_) attempt_->Close();
  }
  // Waits until the session has a direct route. It may have begun with a relay, which is requested
  // at the same time.
  RouteKind WaitForDirectRoute() {
    const auto end = Clock::now() + seconds(20);
    while (attempt_->link()->info().route >= RouteKind::kRelay && Clock::now() < end) {
      std::this_thread::sleep_for(milliseconds(10));
    }
    return attempt_->link()->info().route;
  }

  // Sends normal and reliable messages in both directions, and checks that they arrive.
  void ExpectMessagesBothWays() {
    const std::shared_ptr<Link> device =
        device_->acceptor().AcceptSession(Clock::now() + seconds(20), kNoStop);
    ASSERT_TRUE(device);
    Link& client = *attempt_->link();
    for (const auto& [from, to] :
         {std::pair(&client, device.get()), std::pair(device.get(), &client)}) {
      std::string buffer(Session::kMaxMessageSize, ' ');
      const auto read = [&, to = to] {
        ChannelInbox::ReceivedMessage message;
        const std::span bytes(reinterpret_cast<uint8_t*>(buffer.data()), buffer.size());
        return to->Read(0, bytes, seconds(20), message);
      };
      const std::string text(Session::kMaxMessageSize, 'x');
      ASSERT_EQ(from->Write(0, Bytes(text)), int(text.size()));
      EXPECT_EQ(read(), int(text.size()));
      EXPECT_EQ(buffer, text);
      EXPECT_EQ(from->WriteReliableMessage(0, Bytes("surely")), 0);
      EXPECT_EQ(read(), 6);
      const auto end = Clock::now() + seconds(20);
      while (!from->AreReliableMessagesDelivered(0) && Clock::now() < end) {
        std::this_thread::sleep_for(milliseconds(5));
      }
      EXPECT_TRUE(from->AreReliableMessagesDelivered(0));
    }
  }

  SimulatedMaster server_;
  std::shared_ptr<Endpoint> deviceEndpoint_;
  std::optional<Device> device_;
  std::shared_ptr<Endpoint> clientEndpoint_;
  std::shared_ptr<ConnectAttempt> attempt_;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::pair<int, int>> states_;  // guarded by mutex_
};

TEST_F(DeviceClientAndServer, ConnectByHolePunching) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  ASSERT_EQ(Connect(), 0);
  EXPECT_EQ(WaitForDirectRoute(), RouteKind::kP2p);
  EXPECT_EQ(clientEndpoint_->knownDevices().FindDevice(kUid).ids.vendor, 0x5656);
  // The local network is disabled, so that the request doesn't contain the client's local
  // addresses.
  EXPECT_THAT(server_.Messages(0x0203).front().substr(36, 64), testing::Each('\0'));
  ExpectMessagesBothWays();
}

// The client's router uses a new public port for each destination.
TEST_F(DeviceClientAndServer, ConnectAfterTheDeviceHasGuessedTheClientsPort) {
  server_.SetOptions({.clientChangesPort = true});
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  ASSERT_EQ(Connect(), 0);
  EXPECT_EQ(WaitForDirectRoute(), RouteKind::kP2p);
  ExpectMessagesBothWays();
}

TEST_F(DeviceClientAndServer, ConnectThroughARelay) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  ASSERT_EQ(Connect({.lan = seconds(0), .p2p = seconds(0), .total = seconds(20)}), 0);
  EXPECT_EQ(attempt_->link()->info().route, RouteKind::kRelay);
  ExpectMessagesBothWays();
}

TEST_F(DeviceClientAndServer, ConnectOverTcpIfUdpIsBlocked) {
  server_.SetOptions({.onlyTcp = true});
  LogIn(true);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  ASSERT_EQ(Connect({.lan = seconds(0), .total = seconds(20)}, {.usesOnlyTcpRelays = true}), 0);
  EXPECT_EQ(attempt_->link()->info().route, RouteKind::kTcpRelay);
  for (const auto& endpoint : {clientEndpoint_, deviceEndpoint_}) {
    EXPECT_EQ(endpoint->knownDevices().FindDevice(kUid).ids.vendor, 0x5656);
  }
  ExpectMessagesBothWays();
}

// Connects to a sleeping device. The server wakes the device when the client requests that.
class SleepingDevice final : public DeviceClientAndServer {
 public:
  void Run(ConnectTimeouts timeouts, bool overTcp, RouteKind route) {
    SCOPED_TRACE(testing::Message() << "route " << int(route));
    server_.SetOptions({.onlyTcp = overTcp, .deviceSleeps = true});
    auto device = std::async(std::launch::async, [&] {
      EXPECT_TRUE(server_.WaitForCommand(0x0214));
      LogIn(overTcp);
    });
    EXPECT_EQ(Connect(timeouts, {.usesOnlyTcpRelays = overTcp, .wakesDevices = true}), 0);
    device.get();
    if (route == RouteKind::kP2p) {
      EXPECT_EQ(WaitForDirectRoute(), route);
    } else {
      EXPECT_EQ(attempt_->link()->info().route, route);
      EXPECT_TRUE(server_.WaitForCommand(0x0207));
    }
    ExpectMessagesBothWays();
  }

 private:
  void TestBody() override {}
};

// Each attempt to connect takes a while, so the test runs all of them at the same time.
TEST(SleepingDevices, AreWokenForEachTypeOfRoute) {
  const ConnectTimeouts anyRoute{.lan = seconds(0), .total = seconds(20)};
  const ConnectTimeouts onlyRelays{.lan = seconds(0), .p2p = seconds(0), .total = seconds(20)};
  SleepingDevice direct, relayed, overTcp;
  const auto run = [](auto&&... arguments) {
    return std::async(std::launch::async, &SleepingDevice::Run, arguments...);
  };
  const std::future<void> runs[] = {run(&direct, anyRoute, false, RouteKind::kP2p),
                                    run(&relayed, onlyRelays, false, RouteKind::kRelay),
                                    run(&overTcp, anyRoute, true, RouteKind::kTcpRelay)};
}

TEST_F(DeviceClientAndServer, PresenceCheckOverTcpRequestsNoRelay) {
  server_.SetOptions({.answer = 0x0212, .onlyTcp = true});
  clientEndpoint_ = Endpoint::Start(server_.EndpointOptions());
  attempt_ = ConnectAttempt::Start(clientEndpoint_,
                                   {.uid = kUid,
                                    .timeouts = {.lan = seconds(0)},
                                    .connectOptions = {.usesOnlyTcpRelays = true},
                                    .onlyChecksPresence = true},
                                   clientEndpoint_->ReserveSessionSlot());
  EXPECT_EQ(attempt_->WaitForResult(kNoStop), 0);
  Close();
  EXPECT_THAT(server_.Messages(0x0205), testing::IsEmpty());
}

// Each attempt to connect takes a while to fail, so the test runs all of them at the same time. In
// the last case, the server reports the device online, but the device doesn't answer.
TEST_F(DeviceClientAndServer, FailToConnectWithTheErrorThatTheServersReport) {
  std::list<SimulatedMaster> servers;
  std::vector<std::pair<std::shared_ptr<ConnectAttempt>, int>> attempts;
  for (const auto& [options, timeoutMs, result] :
       {std::tuple(SimulatedMaster::Options{.answer = 0x0227}, 20000, UIDL_ER_UNKNOWN_DEVICE),
        std::tuple(SimulatedMaster::Options{.answer = 0x0229}, 20000, UIDL_ER_DEVICE_ASLEEP),
        std::tuple(SimulatedMaster::Options{.answer = 0x0213}, 20000, UIDL_ER_REFUSED_BY_SERVER),
        std::tuple(SimulatedMaster::Options{.deniesDevice = true}, 20000, UIDL_ER_DEVICE_DENIED),
        std::tuple(SimulatedMaster::Options{.answer = 0x0212, .onlyTcp = true}, 2500,
                   UIDL_ER_NO_ROAD)}) {
    for (const bool overTcp : {false, true}) {
      const auto endpoint = Endpoint::Start(servers.emplace_back(options).EndpointOptions());
      const ConnectTimeouts timeouts{.lan = seconds(0), .total = milliseconds(timeoutMs)};
      attempts.emplace_back(
          ConnectAttempt::Start(endpoint, {kUid, timeouts, {.usesOnlyTcpRelays = overTcp}},
                                endpoint->ReserveSessionSlot()),
          result);
    }
  }
  for (const auto& [attempt, result] : attempts) {
    EXPECT_EQ(attempt->WaitForResult(kNoStop), result);
    attempt->Close();
  }
}

TEST_F(DeviceClientAndServer, FailToConnectIfTheDeviceHasNoFreeSession) {
  Endpoint::Options options = server_.EndpointOptions();
  options.maxSessions = 0;
  LogIn(false, options);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  const ConnectTimeouts timeouts{.lan = seconds(0), .total = seconds(20)};
  EXPECT_EQ(Connect(timeouts), UIDL_ER_DEVICE_FULL);
  EXPECT_EQ(Connect(timeouts, {.usesOnlyTcpRelays = true}), UIDL_ER_DEVICE_FULL);
}

// When the client's port changes, its open session loses its route until the device sends the next
// message.
TEST_F(DeviceClientAndServer, CanConnectAgainAfterTheClientsPortHasChanged) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  ASSERT_EQ(Connect(), 0);
  const std::shared_ptr<Link> device =
      device_->acceptor().AcceptSession(Clock::now() + seconds(20), kNoStop);
  const uint16_t oldPort = clientEndpoint_->port();
  ASSERT_TRUE(clientEndpoint_->ReopenSocket(0));
  EXPECT_NE(clientEndpoint_->port(), oldPort);
  EXPECT_EQ(attempt_->link()->Write(0, Bytes("x")), UIDL_ER_NO_PATH);
  EXPECT_EQ(Connect(), 0);
}

// The device gets two relay requests. The first one is for a session that was just closed, and
// isn't answered. The answer to the second one has the uid at offset 16, the result (i32) at 36,
// and the random id at 40.
TEST_F(DeviceClientAndServer, RelayRequestForAnotherDeviceIsRefused) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  device_->acceptor().FindOrCreateSession({1, 2})->Close();
  base::UdpSocket relay;
  const std::string request = "ANOTHERDEVICE0000001" + std::string("\1\2\3\4\5\6\7\x8", 8);
  for (const std::string& body : {kUid + std::string("\1\0\0\0\2\0\0\0", 8), request}) {
    relay.Send(test_devices::ScrambleMessage(test_devices::MakeUidlMessage(0x0103, 0x41, body)),
               *base::ResolveIpv4("127.0.0.1", deviceEndpoint_->port()));
  }
  const auto answer = relay.Receive(Clock::now() + seconds(20));
  ASSERT_TRUE(answer);
  EXPECT_EQ(test_devices::UnscrambleMessage(answer->data).substr(16),
            request.substr(0, 20) + std::string(4, '\xFF') + request.substr(20));
}

// An older relay repeats its request until the device answers. It then announces each client,
// perhaps several times, in a message with the uid at offset 16 and the relay's number for the
// client (u16) at offset 36.
TEST_F(DeviceClientAndServer, RepeatedMessageOfAnOlderRelayOpensNoSecondSession) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  base::UdpSocket relay;
  const auto send = [&](int command, const std::string& rest) {
    relay.Send(
        test_devices::ScrambleMessage(test_devices::MakeUidlMessage(command, 0x41, kUid + rest)),
        *base::ResolveIpv4("127.0.0.1", deviceEndpoint_->port()));
  };
  for (int i = 0; i < 3; ++i) send(0x0103, "");
  for (const char number : {7, 8, 7}) send(0x0303, number + std::string(39, '\0'));
  send(0x0103, "");
  for (int i = 0; i < 4; ++i) ASSERT_TRUE(relay.Receive(Clock::now() + seconds(20)));
  EXPECT_EQ(device_->acceptor().waitingSessionCount(), 2u);
}

TEST_F(DeviceClientAndServer, LogInReportsThatThereIsNoNetwork) {
  Endpoint::Options options = server_.EndpointOptions();
  options.masters = {};
  options.networkCheckHosts = {"127.0.0.1"};
  options.networkCheckPort = 1;  // a port that refuses connections
  LogIn(false, options);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_FAILED));
  EXPECT_EQ(states_.back().second, UIDL_ER_NO_NETWORK);
}

// A message from an unknown host can also arrive on a port that was opened for clients.
TEST_F(DeviceClientAndServer, LogInIgnoresMessagesFromUnknownHosts) {
  struct Port final : MessageTransport {
    bool Send(const Message&, const sockaddr_in&) override { return true; }
  };
  Message message(MSG_DEV_LOGIN_SLEEP_ON, kToClient, 36);
  message.SetText(16, kUid);
  const auto unknownHost = *base::ParseIpv4("127.0.0.2", 1);
  for (const bool overTcp : {false, true}) {
    LogIn(overTcp);
    ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
    for (const Peer& peer :
         {Peer{nullptr, unknownHost}, Peer{std::make_shared<Port>(), unknownHost}}) {
      device_->login()->OnMessage(message, peer);
      EXPECT_EQ(device_->login()->state(), UIDL_LOGIN_ACKNOWLEDGED);
      EXPECT_FALSE(device_->login()->IsServer(peer));
    }
    device_.reset();
    states_.clear();
  }
}

// A master can name other servers in each answer.
TEST_F(DeviceClientAndServer, LogInKeepsAtMost32Servers) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  const auto master = *base::ParseIpv4("127.0.0.1", server_.EndpointOptions().masterPort);
  int knownServers = 0;
  for (int i = 1; i <= 100; ++i) {
    const auto server = *base::ParseIpv4("127.1.0." + std::to_string(i), 1);
    Message answer(MSG_QUERY_DEVICE4_R, kToClient, 92);
    answer.SetText(16, kUid);
    answer.SetNumber16(42, 1);
    answer.SetAddress(76, server);
    device_->login()->OnMessage(answer, {nullptr, master});
    knownServers += device_->login()->IsServer({nullptr, server});
  }
  EXPECT_GT(knownServers, 1);
  EXPECT_LE(knownServers, 32);
}

// Once a day, a device asks the master servers again for its servers. A master server may then
// refuse to name them, or may not offer the "advance" service that this device requires. In both
// cases, the device keeps the servers that it already has.
TEST_F(DeviceClientAndServer, LogInContinuesWhenAMasterDeniesTheDeviceLater) {
  const Endpoint::Options options = server_.EndpointOptions();
  deviceEndpoint_ = Endpoint::Start(options);
  device_.emplace(deviceEndpoint_, SessionAcceptor::Options{.uid = kUid});
  device_->StartLogin({.uid = kUid, .requiresAdvanceMode = true}, {});
  ASSERT_TRUE(server_.WaitForCommand(0x0105));
  for (const Command command : {MSG_DEVICE_DENIED, MSG_QUERY_DEVICE4_R}) {
    Message message(command, kToClient, 76);
    message.SetText(16, kUid);
    const auto master = *base::ParseIpv4("127.0.0.1", options.masterPort);
    device_->login()->OnMessage(message, {nullptr, master});
    EXPECT_FALSE(device_->login()->hasEnded());
  }
}

TEST_F(DeviceClientAndServer, LogInReportsThatTheDeviceIsDenied) {
  server_.SetOptions({.deniesDevice = true});
  LogIn(true);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_FAILED));
  EXPECT_EQ(states_.back().second, UIDL_ER_DEVICE_DENIED);
}

// The master accepts the connection, but sends only half a message.
TEST_F(DeviceClientAndServer, LogInEndsQuicklyWhileAMasterSendsAMessage) {
  std::promise<void> isConnected;
  test_devices::TcpServer master(0, [&](test_devices::Link& link) {
    link.Send("half");
    isConnected.set_value();
    return std::make_unique<SilentSession>(link);
  });
  Endpoint::Options options = server_.EndpointOptions();
  options.masterTcpPorts = {master.port()};
  LogIn(true, options);
  ASSERT_EQ(isConnected.get_future().wait_for(seconds(20)), std::future_status::ready);
  std::this_thread::sleep_for(milliseconds(100));  // let the device read the half message
  auto destruction = std::async(std::launch::async, [&] { device_.reset(); });
  EXPECT_EQ(destruction.wait_for(seconds(5)), std::future_status::ready);
}

// The simulated host answers the first connection as a master, and names itself as the device's
// server. It closes every later connection immediately.
TEST_F(DeviceClientAndServer, LogInPausesBeforeReconnectingToAServer) {
  std::atomic<int> connections = 0;
  test_devices::TcpServer server(0, [&](test_devices::Link& link) {
    if (++connections == 1) {
      const auto address = test_devices::MakeAddressRecord(*base::ResolveIpv4("127.0.0.1", 1));
      link.Send(test_devices::ScrambleMessage(test_devices::MakeUidlMessage(
          0x1008, 0x81,
          kUid + std::string(34, '\0') + std::string("\1\0\2\0\x10\0", 6) + address)));
    } else {
      link.Close();
    }
    return std::make_unique<SilentSession>(link);
  });
  Endpoint::Options options = server_.EndpointOptions();
  options.masterTcpPorts = {server.port()};
  LogIn(true, options);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_SERVER_REACHED));
  std::this_thread::sleep_for(milliseconds(300));
  EXPECT_LT(connections, 10);
}

// The next regular log-in would follow only after 25 seconds. Until then, the servers couldn't
// reach the device.
TEST_F(DeviceClientAndServer, LogInIsRepeatedImmediatelyWhenTheDevicesRouteChanges) {
  const auto countLogIns = [&] { return static_cast<int>(server_.Messages(0x0105).size()); };
  // Waits for two log-ins, since only the second one announces when the next one is due.
  const auto logInTwice = [&](bool overTcp) {
    const int before = countLogIns();
    LogIn(overTcp);
    ASSERT_TRUE(server_.WaitForCommand(0x0105, before + 2));
  };
  const auto expectLogInAfter = [&](const std::function<void()>& changeRoute) {
    const int before = countLogIns();
    changeRoute();
    EXPECT_TRUE(server_.WaitForCommand(0x0105, before + 1));
  };
  logInTwice(false);
  expectLogInAfter([&] { deviceEndpoint_->ReopenSocket(0); });
  expectLogInAfter([&] {
    // Pretend that the router now uses a different public port for each destination. The servers
    // must learn this, because it matters for hole punching.
    deviceEndpoint_->publicAddresses().SetRouterType(kChangesPort);
    deviceEndpoint_->ScheduleHandler(*device_->login(), Clock::now());
  });
  device_.reset();
  server_.SetOptions({.onlyTcp = true});
  logInTwice(true);
  expectLogInAfter([&] { server_.DropLinks(); });
}

// The query is repeated until a master answers. In this test, a day passes in simulated time.
TEST_F(DeviceClientAndServer, LogInQueriesTheMastersForNewServersOnceADay) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  const auto tomorrow = Clock::now() + std::chrono::hours(25);
  const size_t before = server_.Messages(0x1007).size();
  for (int minute = 0; minute < 100; ++minute) {
    device_->login()->RunDueTasks(tomorrow + std::chrono::minutes(minute));
    std::this_thread::sleep_for(milliseconds(5));
  }
  const size_t queries = server_.Messages(0x1007).size() - before;
  EXPECT_GE(queries, 1u);
  EXPECT_LT(queries, 50u);
}

TEST_F(DeviceClientAndServer, DeviceCanGoToSleepOverTcp) {
  server_.SetOptions({.onlyTcp = true});
  LogIn(true);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  std::promise<size_t> serverCount;
  device_->login()->GoToSleep(1, seconds(20), [&](const std::vector<sockaddr_in>& servers) {
    serverCount.set_value(servers.size());
  });
  auto count = serverCount.get_future();
  ASSERT_EQ(count.wait_for(seconds(10)), std::future_status::ready);
  EXPECT_EQ(count.get(), 1u);
}

// A log-in has 288 bytes. Among them are the uid, the library's version, and the number of seconds
// until the next log-in. The first log-in announces one second, and the log-in after a server's
// answer 25.
TEST_F(DeviceClientAndServer, LogInMessageHasTheExpectedFields) {
  LogIn();
  ASSERT_TRUE(server_.WaitForCommand(0x0105, 2));
  EXPECT_EQ(server_.Messages(0x0105)[1][242], 25);
  const std::string login = server_.Messages(0x0105).front();
  EXPECT_EQ(login.size(), 288u);
  EXPECT_EQ(login.substr(16, 20), kUid);
  EXPECT_EQ(login.substr(56, 4), "\x21\x05\x01\x03");
  // Both messages contain the id of this process.
  EXPECT_EQ(login.substr(240, 2), server_.Messages(0x8003).front().substr(20, 2));
  EXPECT_EQ(login[242], 1);
}

}  // namespace
}  // namespace uidl
