// Tests how the client chooses between its connection methods. The test controls the result of each
// method.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <condition_variable>
#include <future>
#include <map>
#include <mutex>
#include <thread>

#include "base/nat_type.h"
#include "base/settings.h"
#include "base/socket.h"
#include "device_link/client/kemu_client.h"
#include "idle_protocol.h"

namespace device_link {
namespace {

using std::chrono::seconds;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;
using testing::StartsWith;

constexpr seconds kTimeout{20};
constexpr const char* kMethodNames[] = {"bubble", "hole", "turn", "stcp", "websocket"};
static_assert(std::size(kMethodNames) == Protocol::kTypeCount);

// Controls the connection attempts of all five methods and records them.
class MethodScript {
 public:
  // Adds a result for the next attempt of a method. If there is none, the attempt waits until a
  // result is added or the method is closed.
  void AddResult(Protocol::_enProtocolType method, int result) {
    const std::lock_guard lock(mutex_);
    results_[method].push_back(result);
    changed_.notify_all();
  }

  bool WaitForAttempt(const std::string& attempt) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(
        lock, kTimeout, [&] { return std::ranges::find(attempts_, attempt) != attempts_.end(); });
  }

  std::vector<std::string> Attempts() {
    const std::lock_guard lock(mutex_);
    return attempts_;
  }

  int RunAttempt(Protocol::_enProtocolType method, const std::string& address,
                 const std::atomic<bool>& isClosed) {
    std::unique_lock lock(mutex_);
    attempts_.push_back(kMethodNames[method] + (" " + address));
    changed_.notify_all();
    changed_.wait(lock, [&] { return isClosed || !results_[method].empty(); });
    if (isClosed) return -1;
    const int result = results_[method].front();
    results_[method].erase(results_[method].begin());
    return result;
  }

  void Close(std::atomic<bool>& isClosed) {
    const std::lock_guard lock(mutex_);
    isClosed = true;
    changed_.notify_all();
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::map<int, std::vector<int>> results_;
  std::vector<std::string> attempts_;
};

class ScriptedProtocol final : public IdleProtocol {
 public:
  ScriptedProtocol(MethodScript& script, _enProtocolType type, ProtocolSink& sink)
      : IdleProtocol(kMethodNames[type]), script_(script), type_(type), sink_(sink) {}

  void LoseConnection() { sink_.OnClose(this); }

  int ConnectToServer(const std::string& ip, uint16_t port, const std::string&) override {
    return script_.RunAttempt(type_, ip + ":" + std::to_string(port), isClosed_);
  }
  void Close() override { script_.Close(isClosed_); }

 private:
  MethodScript& script_;
  const _enProtocolType type_;
  ProtocolSink& sink_;
  std::atomic<bool> isClosed_ = false;
};

// Provides the addresses of cloud servers, and the device's local address if the test sets it.
struct Addresses final : RetrieveAddrInfo {
  Address GetYoraAddr(const std::string&, const Stop& stop) override {
    while (isCloudSlow && !stop) std::this_thread::yield();
    return isCloudReachable ? base::ResolveIpv4("127.0.0.9", 9) : std::nullopt;
  }
  std::optional<std::string> GetTcptProxy(const std::string&, const Stop&) override {
    return "::1";
  }
  Address GetLocalTcpAddr(const std::string&, const Stop&) override { return localAddress; }
  Address GetBubbleAddr(const std::string&, const Stop&, const Stop&) override {
    return std::nullopt;
  }

  void GetNatType(const std::string&, int* ours, int* theirs) override {
    *ours = natTypes.first;
    *theirs = natTypes.second;
  }

  std::atomic<bool> isCloudReachable = true;
  std::atomic<bool> isCloudSlow = false;  // if true, look-ups last until they are cancelled
  Address localAddress;
  std::pair<int, int> natTypes{base::kNatUnknown, base::kNatUnknown};
};

class Race : public testing::Test, protected ClientSink {
 protected:
  std::future<int> Connect(const std::string& id = "SIMDEV01") {
    return std::async(std::launch::async,
                      [=, this] { return client_.Connect("127.0.0.1", id, 80); });
  }

  const char* Winner() {
    const auto winner = client_.GetConnectedProtocol();
    return winner ? winner->ProtoName() : "none";
  }

  void OnClose(Protocol*) override { ++disconnects_; }
  void OnHolePunchFailed(_enStatusEventCode reason) override {
    holeFailure_ = reason;
    holeFailure_.notify_all();
  }

  MethodScript script_;
  Addresses addresses_;
  YoraStatistics statistics_{addresses_};
  std::atomic<int> disconnects_ = 0;
  std::atomic<int> holeFailure_ = 0;
  // The protocols of the last Connect.
  std::array<ScriptedProtocol*, Protocol::kTypeCount> protocols_{};
  KemuClient client_{*this,
                     [this](Protocol::_enProtocolType type, ProtocolSink& sink) {
                       auto protocol = std::make_unique<ScriptedProtocol>(script_, type, sink);
                       protocols_[type] = protocol.get();
                       return protocol;
                     },
                     addresses_, statistics_};
};

TEST_F(Race, DirectConnectionIsPreferredToAFasterRelay) {
  auto connect = Connect();
  script_.AddResult(Protocol::kSoupOverWebSocket, -1);
  script_.AddResult(Protocol::kTurn, 0);
  ASSERT_TRUE(script_.WaitForAttempt("turn 127.0.0.1:80"));
  script_.AddResult(Protocol::kBubble, -1);
  ASSERT_TRUE(script_.WaitForAttempt("stcp 127.0.0.1:80"));
  script_.AddResult(Protocol::kSoupOverTcp, 0);
  EXPECT_EQ(connect.get(), 0);
  EXPECT_STREQ(Winner(), "stcp");
}

TEST_F(Race, RelayIsUsedImmediatelyWhenHolePunchingFails) {
  const auto start = base::Clock::now();
  auto connect = Connect();
  script_.AddResult(Protocol::kHole, -2);
  script_.AddResult(Protocol::kSoupOverWebSocket, 0);
  EXPECT_EQ(connect.get(), 0);
  EXPECT_STREQ(Winner(), "websocket");
  EXPECT_LT(base::Clock::now() - start, seconds(3));
}

TEST_F(Race, RelayIsUsedAfterThreeSecondsWithoutADirectConnection) {
  const auto start = base::Clock::now();
  auto connect = Connect();
  script_.AddResult(Protocol::kSoupOverWebSocket, 0);
  EXPECT_EQ(connect.get(), 0);
  EXPECT_STREQ(Winner(), "websocket");
  EXPECT_GE(base::Clock::now() - start, seconds(3));
}

TEST_F(Race, RelayIsFoundWhenTheCloudAnswersLate) {
  addresses_.isCloudReachable = false;
  auto connect = Connect();
  script_.AddResult(Protocol::kBubble, -1);
  script_.AddResult(Protocol::kSoupOverTcp, -1);
  holeFailure_.wait(0);
  addresses_.isCloudReachable = true;
  script_.AddResult(Protocol::kTurn, 0);
  script_.AddResult(Protocol::kSoupOverWebSocket, -1);
  EXPECT_EQ(connect.get(), 0);
  EXPECT_STREQ(Winner(), "turn");
}

TEST_F(Race, UnreachableCloudIsNotReportedAfterConnecting) {
  addresses_.isCloudSlow = true;
  addresses_.isCloudReachable = false;
  script_.AddResult(Protocol::kBubble, 0);
  EXPECT_EQ(Connect().get(), 0);
  client_.Close();
  EXPECT_EQ(holeFailure_, 0);
}

TEST_F(Race, DiscoveredAddressIsTriedAfterTheGivenOneHasFailed) {
  addresses_.localAddress = base::ResolveIpv4("127.0.0.5", 5);
  auto connect = Connect();
  for (const auto method : {Protocol::kHole, Protocol::kSoupOverWebSocket, Protocol::kTurn,
                            Protocol::kBubble, Protocol::kSoupOverTcp}) {
    script_.AddResult(method, -1);
  }
  ASSERT_TRUE(script_.WaitForAttempt("stcp 127.0.0.5:5"));
  script_.AddResult(Protocol::kSoupOverTcp, 0);
  EXPECT_EQ(connect.get(), 0);
  EXPECT_STREQ(Winner(), "stcp");
}

TEST_F(Race, ConnectReturnsWhyHolePunchingFailed) {
  const std::pair<int, int> kResults[] = {{-1, -1}, {-2, -10}, {-3, -11}, {-4, -9}, {-6, -12}};
  for (const auto& [holeResult, connectResult] : kResults) {
    for (const auto method : {Protocol::kBubble, Protocol::kSoupOverTcp,
                              Protocol::kSoupOverWebSocket, Protocol::kTurn}) {
      script_.AddResult(method, -1);
    }
    script_.AddResult(Protocol::kHole, holeResult);
    EXPECT_EQ(Connect().get(), connectResult);
  }
  EXPECT_STREQ(Winner(), "none");
}

TEST_F(Race, NoRelayIsTriedForAnOfflineDevice) {
  auto connect = Connect();
  script_.AddResult(Protocol::kHole, -4);
  holeFailure_.wait(0);
  for (const auto method :
       {Protocol::kSoupOverWebSocket, Protocol::kTurn, Protocol::kBubble, Protocol::kSoupOverTcp}) {
    script_.AddResult(method, -1);
  }
  EXPECT_EQ(connect.get(), -STATUS_DEVICE_OFFLINE);
  EXPECT_THAT(script_.Attempts(), Not(Contains(StartsWith("turn"))));
}

TEST_F(Race, HolePunchingIsSkippedForSymmetricRouters) {
  addresses_.natTypes = {base::kNatSymmetric, base::kNatPortRestricted};
  for (const auto method :
       {Protocol::kBubble, Protocol::kSoupOverTcp, Protocol::kSoupOverWebSocket, Protocol::kTurn}) {
    script_.AddResult(method, -1);
  }
  EXPECT_EQ(Connect().get(), -1);
  EXPECT_THAT(script_.Attempts(), Not(Contains(StartsWith("hole"))));
}

TEST_F(Race, OnlyUidlIsTriedForAUid) {
  script_.AddResult(Protocol::kSoupOverTcp, 0);
  EXPECT_EQ(Connect("ABCDEFGHIJKLMNOPQRST").get(), 0);
  EXPECT_THAT(script_.Attempts(), ElementsAre("stcp :0"));
}

TEST_F(Race, CloseStopsConnecting) {
  auto connect = Connect();
  ASSERT_TRUE(script_.WaitForAttempt("bubble 127.0.0.1:80"));
  client_.Close();
  EXPECT_EQ(connect.get(), -1);
  EXPECT_EQ(Connect().get(), -1);
  EXPECT_EQ(disconnects_, 0);
}

TEST_F(Race, LostDeviceIsReportedOnceWhileOtherMethodsAreStillTrying) {
  script_.AddResult(Protocol::kBubble, 0);
  EXPECT_EQ(Connect().get(), 0);
  protocols_[Protocol::kSoupOverTcp]->LoseConnection();
  EXPECT_EQ(disconnects_, 0);
  protocols_[Protocol::kBubble]->LoseConnection();
  EXPECT_EQ(disconnects_, 1);
  EXPECT_STREQ(Winner(), "none");

  script_.AddResult(Protocol::kBubble, 0);
  EXPECT_EQ(Connect().get(), 0);
  EXPECT_STREQ(Winner(), "bubble");
  EXPECT_EQ(disconnects_, 1);
}

TEST_F(Race, RelayThatDisconnectsWhileItWaitsIsNotUsed) {
  auto connect = Connect();
  script_.AddResult(Protocol::kSoupOverWebSocket, 0);
  ASSERT_TRUE(
      script_.WaitForAttempt("websocket ::1:" + std::to_string(base::settings().relayProxyPort)));
  ASSERT_TRUE(script_.WaitForAttempt("bubble 127.0.0.1:80"));
  protocols_[Protocol::kSoupOverWebSocket]->LoseConnection();
  script_.AddResult(Protocol::kHole, -1);
  script_.AddResult(Protocol::kBubble, -1);
  script_.AddResult(Protocol::kSoupOverTcp, -1);
  EXPECT_EQ(connect.get(), -1);
}

}  // namespace
}  // namespace device_link
