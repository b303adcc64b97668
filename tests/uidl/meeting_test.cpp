// A device and its client, both of this kit, that meet with the help of servers.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <list>
#include <thread>

#include "meeting_server.h"
#include "test_devices/uidl_wire.h"
#include "uidl.h"
#include "uidl/connect/connecting.h"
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

// Listens and says nothing more.
class Mute final : public test_devices::Session {
 public:
  explicit Mute(test_devices::Link& link) : Session(link) {}

 private:
  size_t OnMessage(std::string_view received) override { return received.size(); }
};

class Meeting : public testing::Test {
 protected:
  ~Meeting() override {
    Close();
    device_.reset();
  }

  void LogIn(bool overTcp = false) { LogIn(overTcp, server_.KitOptions()); }
  void LogIn(bool overTcp, const Kit::Options& options) {
    deviceKit_ = Kit::Start(options);
    device_.emplace(deviceKit_, Intake::Options{.uid = kUid});
    device_->LogIn({.uid = kUid, .usesOnlyTcp = overTcp}, {.onState = [this](int state, int error) {
                     const std::lock_guard lock(mutex_);
                     states_.emplace_back(state, error);
                     changed_.notify_all();
                   }});
  }
  bool WaitForState(int state) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, seconds(30), [&] {
      return std::ranges::any_of(states_, [&](const auto& one) { return one.first == state; });
    });
  }

  int Connect(Limits limits = {.lan = seconds(0), .all = seconds(20)}, Manners manners = {}) {
    Close();
    if (!clientKit_) clientKit_ = Kit::Start(server_.KitOptions());
    connecting_ = Connecting::Start(clientKit_, {kUid, limits, manners}, clientKit_->TakeSlot());
    return connecting_->Wait(kNoStop);
  }
  void Close() {
    if (connecting_) connecting_->End();
  }
  // The relay is asked at the same time and may answer first. The session moves as soon as it can.
  Road WaitForDirectRoad() {
    const auto end = Clock::now() + seconds(20);
    while (connecting_->link()->info().road >= Road::kRelay && Clock::now() < end) {
      std::this_thread::sleep_for(milliseconds(10));
    }
    return connecting_->link()->info().road;
  }

  // Both sides hear each other, and know what has arrived.
  void ExpectTalk() {
    const std::shared_ptr<Link> device =
        device_->intake().Accept(Clock::now() + seconds(20), kNoStop);
    ASSERT_TRUE(device);
    Link& client = *connecting_->link();
    for (const auto& [from, to] :
         {std::pair(&client, device.get()), std::pair(device.get(), &client)}) {
      std::string room(Session::kLongestMessage, ' ');
      const auto read = [&, to = to] {
        Inbox::Letter letter;
        const std::span all(reinterpret_cast<uint8_t*>(room.data()), room.size());
        return to->Read(0, all, seconds(20), letter);
      };
      const std::string text(Session::kLongestMessage, 'x');
      ASSERT_EQ(from->Write(0, Bytes(text)), int(text.size()));
      EXPECT_EQ(read(), int(text.size()));
      EXPECT_EQ(room, text);
      EXPECT_EQ(from->WriteReliable(0, Bytes("surely")), 0);
      EXPECT_EQ(read(), 6);
      const auto end = Clock::now() + seconds(20);
      while (!from->AreReliableSent(0) && Clock::now() < end) {
        std::this_thread::sleep_for(milliseconds(5));
      }
      EXPECT_TRUE(from->AreReliableSent(0));
    }
  }

  MeetingServer server_;
  std::shared_ptr<Kit> deviceKit_;
  std::optional<Device> device_;
  std::shared_ptr<Kit> clientKit_;
  std::shared_ptr<Connecting> connecting_;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::pair<int, int>> states_;  // guarded by mutex_
};

TEST_F(Meeting, ThroughAPunchedHole) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  ASSERT_EQ(Connect(), 0);
  EXPECT_EQ(WaitForDirectRoad(), Road::kP2p);
  EXPECT_EQ(clientKit_->knownDevices().Find(kUid).ids.vendor, 0x5656);
  // The device isn't told where this side is at home: the local network was to be left out.
  EXPECT_THAT(server_.Messages(0x0203).front().substr(36, 64), testing::Each('\0'));
  ExpectTalk();
}

// The client's router takes a new port for each destination; the device has to guess it.
TEST_F(Meeting, WhereTheDeviceHasToGuessPorts) {
  server_.Set({.hidesClient = true});
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  ASSERT_EQ(Connect(), 0);
  EXPECT_EQ(WaitForDirectRoad(), Road::kP2p);
  ExpectTalk();
}

TEST_F(Meeting, ThroughARelay) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  ASSERT_EQ(Connect({.lan = seconds(0), .p2p = seconds(0), .all = seconds(20)}), 0);
  EXPECT_EQ(connecting_->link()->info().road, Road::kRelay);
  ExpectTalk();
}

TEST_F(Meeting, OverTcpWhereNoDatagramArrives) {
  server_.Set({.onlyTcp = true});
  LogIn(true);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  ASSERT_EQ(Connect({.lan = seconds(0), .all = seconds(20)}, {.usesOnlyTcpRelays = true}), 0);
  EXPECT_EQ(connecting_->link()->info().road, Road::kTcpRelay);
  for (const auto& kit : {clientKit_, deviceKit_}) {
    EXPECT_EQ(kit->knownDevices().Find(kUid).ids.vendor, 0x5656);
  }
  ExpectTalk();
}

// The server wakes the device when it is asked for that, and its relay gives the device time.
class Waking final : public Meeting {
 public:
  void Run(Limits limits, bool overTcp, Road road) {
    SCOPED_TRACE(testing::Message() << "road " << int(road));
    server_.Set({.onlyTcp = overTcp, .sleeps = true});
    auto device = std::async(std::launch::async, [&] {
      EXPECT_TRUE(server_.WaitForCommand(0x0214));
      LogIn(overTcp);
    });
    EXPECT_EQ(Connect(limits, {.usesOnlyTcpRelays = overTcp, .wakesDevices = true}), 0);
    device.get();
    if (road == Road::kP2p) {
      EXPECT_EQ(WaitForDirectRoad(), road);
    } else {
      EXPECT_EQ(connecting_->link()->info().road, road);
      EXPECT_TRUE(server_.WaitForCommand(0x0207));
    }
    ExpectTalk();
  }

 private:
  void TestBody() override {}
};

// Each road takes a while, so that they are all tried at once.
TEST(Meetings, WakeTheDevice) {
  const Limits any{.lan = seconds(0), .all = seconds(20)};
  const Limits onlyRelays{.lan = seconds(0), .p2p = seconds(0), .all = seconds(20)};
  Waking direct, relayed, overTcp;
  const auto run = [](auto&&... arguments) {
    return std::async(std::launch::async, &Waking::Run, arguments...);
  };
  const std::future<void> all[] = {run(&direct, any, false, Road::kP2p),
                                   run(&relayed, onlyRelays, false, Road::kRelay),
                                   run(&overTcp, any, true, Road::kTcpRelay)};
}

// Whoever only wants to know whether the device is there doesn't call it.
TEST_F(Meeting, LooksOverTcpWithoutARelay) {
  server_.Set({.answer = 0x0212, .onlyTcp = true});
  clientKit_ = Kit::Start(server_.KitOptions());
  connecting_ = Connecting::Start(clientKit_,
                                  {.uid = kUid,
                                   .limits = {.lan = seconds(0)},
                                   .manners = {.usesOnlyTcpRelays = true},
                                   .onlyLooks = true},
                                  clientKit_->TakeSlot());
  EXPECT_EQ(connecting_->Wait(kNoStop), 0);
  Close();
  EXPECT_THAT(server_.Messages(0x0205), testing::IsEmpty());
}

// Each reason takes a while to be sure of, so that they are all tried at once. The last server knows
// the device, which doesn't answer its calls.
TEST_F(Meeting, FailsForTheReasonThatTheServersGive) {
  std::list<MeetingServer> servers;
  std::vector<std::pair<std::shared_ptr<Connecting>, int>> connects;
  for (const auto& [options, limitMs, result] :
       {std::tuple(MeetingServer::Options{.answer = 0x0227}, 20000, UIDL_ER_UNKNOWN_DEVICE),
        std::tuple(MeetingServer::Options{.answer = 0x0229}, 20000, UIDL_ER_DEVICE_ASLEEP),
        std::tuple(MeetingServer::Options{.answer = 0x0213}, 20000, UIDL_ER_REFUSED_BY_SERVER),
        std::tuple(MeetingServer::Options{.denies = true}, 20000, UIDL_ER_DEVICE_DENIED),
        std::tuple(MeetingServer::Options{.answer = 0x0212, .onlyTcp = true}, 2500,
                   UIDL_ER_NO_ROAD)}) {
    for (const bool overTcp : {false, true}) {
      const auto kit = Kit::Start(servers.emplace_back(options).KitOptions());
      const Limits limits{.lan = seconds(0), .all = milliseconds(limitMs)};
      connects.emplace_back(
          Connecting::Start(kit, {kUid, limits, {.usesOnlyTcpRelays = overTcp}}, kit->TakeSlot()),
          result);
    }
  }
  for (const auto& [connecting, result] : connects) {
    EXPECT_EQ(connecting->Wait(kNoStop), result);
    connecting->End();
  }
}

TEST_F(Meeting, FailsWhenTheDeviceIsFull) {
  Kit::Options options = server_.KitOptions();
  options.sessions = 0;
  LogIn(false, options);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  const Limits limits{.lan = seconds(0), .all = seconds(20)};
  EXPECT_EQ(Connect(limits), UIDL_ER_DEVICE_FULL);
  EXPECT_EQ(Connect(limits, {.usesOnlyTcpRelays = true}), UIDL_ER_DEVICE_FULL);
}

// After it, sessions have no road until the other end is heard again.
TEST_F(Meeting, GoesOnOverAnotherPort) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  ASSERT_EQ(Connect(), 0);
  const std::shared_ptr<Link> device =
      device_->intake().Accept(Clock::now() + seconds(20), kNoStop);
  const uint16_t before = clientKit_->port();
  ASSERT_TRUE(clientKit_->Reopen(0));
  EXPECT_NE(clientKit_->port(), before);
  EXPECT_EQ(connecting_->link()->Write(0, Bytes("x")), UIDL_ER_NO_PATH);
  EXPECT_EQ(Connect(), 0);
}

// What is said of a session that has just been closed comes late and isn't answered. 16 uid, 36 i32
// result, 40 random id
TEST_F(Meeting, RefusesRelaysForAnotherDevice) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  device_->intake().TakeIn({1, 2})->Close();
  base::UdpSocket relay;
  const std::string call = "ANOTHERDEVICE0000001" + std::string("\1\2\3\4\5\6\7\x8", 8);
  for (const std::string& one : {kUid + std::string("\1\0\0\0\2\0\0\0", 8), call}) {
    relay.Send(test_devices::Scrambled(test_devices::UidlMessage(0x0103, 0x41, one)),
               *base::ResolveIpv4("127.0.0.1", deviceKit_->port()));
  }
  const auto answer = relay.Receive(Clock::now() + seconds(20));
  ASSERT_TRUE(answer);
  EXPECT_EQ(test_devices::Unscrambled(answer->data).substr(16),
            call.substr(0, 20) + std::string(4, '\xFF') + call.substr(20));
}

// An older relay calls the device until it is answered, and then brings clients by numbers of its own,
// maybe more than once. 16 uid, 36 u16 number
TEST_F(Meeting, OlderRelaysBringEachClientOnce) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  base::UdpSocket relay;
  const auto send = [&](int command, const std::string& rest) {
    relay.Send(test_devices::Scrambled(test_devices::UidlMessage(command, 0x41, kUid + rest)),
               *base::ResolveIpv4("127.0.0.1", deviceKit_->port()));
  };
  for (int i = 0; i < 3; ++i) send(0x0103, "");
  for (const char number : {7, 8, 7}) send(0x0303, number + std::string(39, '\0'));
  send(0x0103, "");
  for (int i = 0; i < 4; ++i) ASSERT_TRUE(relay.Receive(Clock::now() + seconds(20)));
  EXPECT_EQ(device_->intake().waiting(), 2u);
}

TEST_F(Meeting, LogInsSayThatThereIsNoNetwork) {
  Kit::Options options = server_.KitOptions();
  options.masters = {};
  options.networkHosts = {"127.0.0.1"};
  options.networkPort = 1;  // refused
  LogIn(false, options);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_FAILED));
  EXPECT_EQ(states_.back().second, UIDL_ER_NO_NETWORK);
}

// Strangers may also find a port that was opened for clients.
TEST_F(Meeting, LogInsHearOnlyServers) {
  struct Port final : Carrier {
    bool Send(const Message&, const sockaddr_in&) override { return true; }
  };
  Message message(MSG_DEV_LOGIN_SLEEP_ON, kToClient, 36);
  message.Set(16, kUid);
  const auto stranger = *base::ParseIpv4("127.0.0.2", 1);
  for (const bool overTcp : {false, true}) {
    LogIn(overTcp);
    ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
    for (const Peer& peer : {Peer{nullptr, stranger}, Peer{std::make_shared<Port>(), stranger}}) {
      device_->login()->OnMessage(message, peer);
      EXPECT_EQ(device_->login()->state(), UIDL_LOGIN_ACKNOWLEDGED);
      EXPECT_FALSE(device_->login()->IsServer(peer));
    }
    device_.reset();
    states_.clear();
  }
}

// Each answer of a master may name others.
TEST_F(Meeting, LogInsKeepOnlySoManyServers) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  const auto master = *base::ParseIpv4("127.0.0.1", server_.KitOptions().masterPort);
  int known = 0;
  for (int i = 1; i <= 100; ++i) {
    const auto server = *base::ParseIpv4("127.1.0." + std::to_string(i), 1);
    Message answer(MSG_QUERY_DEVICE4_R, kToClient, 92);
    answer.Set(16, kUid);
    answer.Set16(42, 1);
    answer.Set(76, server);
    device_->login()->OnMessage(answer, {nullptr, master});
    known += device_->login()->IsServer({nullptr, server});
  }
  EXPECT_GT(known, 1);
  EXPECT_LE(known, 32);
}

// One that doesn't offer what the device needs is asked for newer servers, too, and so is one that has
// denied it since.
TEST_F(Meeting, LogInsOutliveWhatMastersSayLater) {
  const Kit::Options options = server_.KitOptions();
  deviceKit_ = Kit::Start(options);
  device_.emplace(deviceKit_, Intake::Options{.uid = kUid});
  device_->LogIn({.uid = kUid, .needsAdvance = true}, {});
  ASSERT_TRUE(server_.WaitForCommand(0x0105));
  for (const Command command : {MSG_DEVICE_DENIED, MSG_QUERY_DEVICE4_R}) {
    Message message(command, kToClient, 76);
    message.Set(16, kUid);
    const auto master = *base::ParseIpv4("127.0.0.1", options.masterPort);
    device_->login()->OnMessage(message, {nullptr, master});
    EXPECT_FALSE(device_->login()->hasEnded());
  }
}

TEST_F(Meeting, LogInsSayThatTheDeviceIsDenied) {
  server_.Set({.denies = true});
  LogIn(true);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_FAILED));
  EXPECT_EQ(states_.back().second, UIDL_ER_DEVICE_DENIED);
}

// It takes connections and sends half a message.
TEST_F(Meeting, LogInsCanEndWhileAMasterIsInTheMiddleOfAMessage) {
  std::promise<void> isAsked;
  test_devices::TcpServer master(0, [&](test_devices::Link& link) {
    link.Send("half");
    isAsked.set_value();
    return std::make_unique<Mute>(link);
  });
  Kit::Options options = server_.KitOptions();
  options.masterTcpPorts = {master.port()};
  LogIn(true, options);
  ASSERT_EQ(isAsked.get_future().wait_for(seconds(20)), std::future_status::ready);
  std::this_thread::sleep_for(milliseconds(100));  // until it has been read
  auto end = std::async(std::launch::async, [&] { device_.reset(); });
  EXPECT_EQ(end.wait_for(seconds(5)), std::future_status::ready);
}

// It names itself as the device's server, and hangs up on whoever comes a second time.
TEST_F(Meeting, LogInsLeaveServersTimeThatHangUp) {
  std::atomic<int> calls = 0;
  test_devices::TcpServer server(0, [&](test_devices::Link& link) {
    if (++calls == 1) {
      const auto address = test_devices::AddressRecord(*base::ResolveIpv4("127.0.0.1", 1));
      link.Send(test_devices::Scrambled(test_devices::UidlMessage(
          0x1008, 0x81,
          kUid + std::string(34, '\0') + std::string("\1\0\2\0\x10\0", 6) + address)));
    } else {
      link.Close();
    }
    return std::make_unique<Mute>(link);
  });
  Kit::Options options = server_.KitOptions();
  options.masterTcpPorts = {server.port()};
  LogIn(true, options);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_SERVER_REACHED));
  std::this_thread::sleep_for(milliseconds(300));
  EXPECT_LT(calls, 10);
}

// Its servers wouldn't reach the device until the next regular log-in, which is due after 25 s.
TEST_F(Meeting, LogInsFollowEachNewRoad) {
  const auto countLogIns = [&] { return static_cast<int>(server_.Messages(0x0105).size()); };
  // The second one tells the servers when to expect the next.
  const auto logIn = [&](bool overTcp) {
    const int before = countLogIns();
    LogIn(overTcp);
    ASSERT_TRUE(server_.WaitForCommand(0x0105, before + 2));
  };
  const auto expectLogIn = [&](const std::function<void()>& takeNewRoad) {
    const int before = countLogIns();
    takeNewRoad();
    EXPECT_TRUE(server_.WaitForCommand(0x0105, before + 1));
  };
  logIn(false);
  expectLogIn([&] { deviceKit_->Reopen(0); });
  expectLogIn([&] {
    deviceKit_->outside().SetRouter(kChangesPort);  // which clients want to know
    deviceKit_->WakeAt(*device_->login(), Clock::now());
  });
  device_.reset();
  server_.Set({.onlyTcp = true});
  logIn(true);
  expectLogIn([&] { server_.DropLinks(); });
}

// The masters are asked for newer servers once a day, until they have answered.
TEST_F(Meeting, LogInsAskForServersOnceADay) {
  LogIn();
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  const auto tomorrow = Clock::now() + std::chrono::hours(25);
  const size_t before = server_.Messages(0x1007).size();
  for (int minute = 0; minute < 100; ++minute) {
    device_->login()->OnTime(tomorrow + std::chrono::minutes(minute));
    std::this_thread::sleep_for(milliseconds(5));
  }
  const size_t questions = server_.Messages(0x1007).size() - before;
  EXPECT_GE(questions, 1u);
  EXPECT_LT(questions, 50u);
}

TEST_F(Meeting, DevicesGoToSleepOverTcpToo) {
  server_.Set({.onlyTcp = true});
  LogIn(true);
  ASSERT_TRUE(WaitForState(UIDL_LOGIN_ACKNOWLEDGED));
  std::promise<size_t> servers;
  device_->login()->GoToSleep(1, seconds(20), [&](const std::vector<sockaddr_in>& thatHeard) {
    servers.set_value(thatHeard.size());
  });
  auto count = servers.get_future();
  ASSERT_EQ(count.wait_for(seconds(10)), std::future_status::ready);
  EXPECT_EQ(count.get(), 1u);
}

// 288 bytes: the id, the kit's version, and in how many seconds the next one follows. Once a server
// has answered, it hears at once that this takes longer from now on.
TEST_F(Meeting, LogInsSayWhoLogsIn) {
  LogIn();
  ASSERT_TRUE(server_.WaitForCommand(0x0105, 2));
  EXPECT_EQ(server_.Messages(0x0105)[1][242], 25);
  const std::string login = server_.Messages(0x0105).front();
  EXPECT_EQ(login.size(), 288u);
  EXPECT_EQ(login.substr(16, 20), kUid);
  EXPECT_EQ(login.substr(56, 4), "\x21\x05\x01\x03");
  EXPECT_EQ(login.substr(240, 2), server_.Messages(0x8003).front().substr(20, 2));  // this process
  EXPECT_EQ(login[242], 1);
}

}  // namespace
}  // namespace uidl
