// Tests how a client evaluates the answers of a device's servers. The tests
// set the time themselves.
#include "uidl/connect/device_servers.h"

#include <gtest/gtest.h>

#include "uidl.h"

namespace uidl {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr char kUid[] = "DEVICEWITHSERVERS001";
constexpr uint8_t kNewestProtocol = 20;
constexpr Command kNoAnswer = MSG_PROBE;
const DeviceServers::Time kStart{std::chrono::hours(1)};

sockaddr_in Address(int number) {
  sockaddr_in address{AF_INET, htons(number), {}, {}};
  return address;
}

struct Answer {
  Command command;
  // How many seconds ago the server last received data from the device.
  uint32_t lastSeenSeconds = 5;
  uint8_t version = kNewestProtocol;
};

Message MakeMessage(const Answer& answer) {
  Message message(answer.command, kToClient, 60);
  message.SetByte(2, answer.version);
  message.SetNumber32(answer.command == MSG_PRECHECK_SLEEPING ? 40 : 36, answer.lastSeenSeconds);
  return message;
}

class ListedServers : public testing::Test {
 protected:
  void ListServers(int count, bool wakesDevice = false) {
    servers_.emplace(kUid, RandomId{1, 2}, wakesDevice);
    for (int i = 1; i <= count; ++i) EXPECT_TRUE(servers_->AddServer(Address(i), kStart));
  }
  DeviceServers::Server& GetServer(int number) { return *servers_->FindServer(Address(number)); }

  std::optional<DeviceServers> servers_;
};

// The servers may disagree on whether the device is asleep. The client waits two seconds for all
// answers, and then trusts the server that has received data from the device most recently. But
// servers with an old protocol version don't know for certain whether a device is asleep. If such a
// server has answered, the device counts as asleep if any server says so.
TEST_F(ListedServers, TogetherDecideWhyADeviceIsUnreachable) {
  constexpr Command kAwake = MSG_PRECHECK_R;
  constexpr Command kAsleep = MSG_PRECHECK_SLEEPING;
  constexpr Command kUnknown = MSG_PRECHECK_UNKNOWN;
  constexpr uint32_t kUnknownTime = -1;
  struct Case {
    std::vector<Answer> answers;
    int earlyError;
    int finalError;
  };
  const Case cases[] = {
      {{{kUnknown}, {kUnknown}}, UIDL_ER_UNKNOWN_DEVICE, UIDL_ER_UNKNOWN_DEVICE},
      {{{kUnknown}, {kNoAnswer}}, 0, 0},
      {{{kAsleep}, {kAsleep}}, UIDL_ER_DEVICE_ASLEEP, UIDL_ER_DEVICE_ASLEEP},
      {{{kAsleep}, {kNoAnswer}}, 0, UIDL_ER_DEVICE_ASLEEP},
      {{{kAsleep, 5}, {kAwake, 100}}, 0, UIDL_ER_DEVICE_ASLEEP},
      {{{kAsleep, 100}, {kAwake, 5}}, 0, 0},
      {{{kAsleep, 100}, {kAwake, 5, 17}}, 0, UIDL_ER_DEVICE_ASLEEP},
      {{{kAsleep, 5}, {kUnknown}}, 0, UIDL_ER_DEVICE_ASLEEP},
      {{{kAsleep, kUnknownTime}, {kUnknown}}, 0, 0},
      {{{kAsleep, 601}, {kAwake, 602}}, 0, 0},  // too long ago
  };
  for (const Case& testCase : cases) {
    SCOPED_TRACE(&testCase - cases);
    for (const bool wakesDevice : {false, true}) {
      ListServers(2, wakesDevice);
      for (int i = 0; i < 2; ++i) {
        if (testCase.answers[i].command == kNoAnswer) continue;
        EXPECT_EQ(servers_->StorePresenceOrGetError(MakeMessage(testCase.answers[i]),
                                                    GetServer(i + 1), kStart),
                  0);
      }
      const auto expected = [&](int error) {
        return wakesDevice && error == UIDL_ER_DEVICE_ASLEEP ? 0 : error;
      };
      EXPECT_EQ(servers_->failureCode(kStart + seconds(1)), expected(testCase.earlyError));
      EXPECT_EQ(servers_->failureCode(kStart + milliseconds(2001)), expected(testCase.finalError));
    }
  }
}

TEST_F(ListedServers, HaveTwoSecondsToAnswerEvenIfListedLate) {
  ListServers(2);
  servers_->StorePresenceOrGetError(MakeMessage({MSG_PRECHECK_SLEEPING}), GetServer(1), kStart);
  const auto later = kStart + milliseconds(1900);
  EXPECT_TRUE(servers_->AddServer(Address(3), later));
  EXPECT_FALSE(servers_->AddServer(Address(3), later + seconds(1)));
  EXPECT_TRUE(servers_->IsWaitingForAnswers(later + seconds(1)));
  EXPECT_EQ(servers_->failureCode(later + seconds(1)), 0);
  EXPECT_FALSE(servers_->IsWaitingForAnswers(later + seconds(2)));
  EXPECT_EQ(servers_->failureCode(later + seconds(3)), UIDL_ER_DEVICE_ASLEEP);
}

// The answers have an i32 result at offset 36. The result -7 asks the client to wait.
TEST_F(ListedServers, RefusalsBecomeErrorCodes) {
  const auto refusal = [](Command command, int result) {
    return ReadRefusalError(MakeMessage({command, static_cast<uint32_t>(result)}));
  };
  constexpr int kRefused = UIDL_ER_REFUSED_BY_SERVER;
  const std::tuple<int, int, int> cases[] = {{0, 0, 0},
                                             {-1, 0, UIDL_ER_DEVICE_FULL},
                                             {-5, 0, UIDL_ER_RELAY_LIMIT},
                                             {-6, kRefused, kRefused},
                                             {-7, 0, 0}};
  for (const auto& [result, presenceError, relayError] : cases) {
    EXPECT_EQ(refusal(MSG_PRECHECK_ERR, result), presenceError) << result;
    EXPECT_EQ(refusal(MSG_RLY_REQUEST_R, result), relayError) << result;
  }
}

TEST_F(ListedServers, TheFirstServerThatOffersARelayIsChosen) {
  ListServers(3);
  const auto isChosenAfterAnswer = [&](int number, int result) {
    servers_->ChooseRelayOrGetError(MakeMessage({MSG_RLY_REQUEST_R, static_cast<uint32_t>(result)}),
                                    GetServer(number));
    return GetServer(number).isChosenRelay;
  };
  EXPECT_FALSE(isChosenAfterAnswer(1, -7));
  EXPECT_TRUE(isChosenAfterAnswer(2, 0));
  EXPECT_FALSE(isChosenAfterAnswer(3, 0));
  EXPECT_FALSE(isChosenAfterAnswer(1, 0));
}

// Older servers don't know the query that wakes a device.
TEST_F(ListedServers, WakeTheDeviceIfTheirVersionAllowsThat) {
  for (const auto& [wakesDevice, version, presenceQuery, relayRequest] :
       {std::tuple(true, 18, MSG_PRECHECK, MSG_RLY_REQUEST),
        std::tuple(true, 19, MSG_PRECHECK2, MSG_RLY_REQUEST),
        std::tuple(true, 20, MSG_PRECHECK2, MSG_RLY_REQUEST2),
        std::tuple(false, 20, MSG_PRECHECK, MSG_RLY_REQUEST)}) {
    ListServers(1, wakesDevice);
    GetServer(1).protocolVersion = version;
    EXPECT_EQ(servers_->MakePresenceQuery(GetServer(1)).command(), presenceQuery) << version;
    EXPECT_EQ(servers_->MakeRelayRequest(GetServer(1), false).command(), relayRequest) << version;
  }
}

}  // namespace
}  // namespace uidl
