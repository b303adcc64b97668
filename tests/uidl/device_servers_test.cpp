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
constexpr uint8_t kNewest = 20;
constexpr Command kSilence = MSG_PROBE;
const DeviceServers::Time kStart{std::chrono::hours(1)};

sockaddr_in Address(int number) {
  sockaddr_in address{AF_INET, htons(number), {}, {}};
  return address;
}

struct Answer {
  Command command;
  // How many seconds ago the server last received data from the device.
  uint32_t seen = 5;
  uint8_t version = kNewest;
};

Message Write(const Answer& answer) {
  Message message(answer.command, kToClient, 60);
  message.SetByte(2, answer.version);
  message.SetNumber32(answer.command == MSG_PRECHECK_SLEEPING ? 40 : 36, answer.seen);
  return message;
}

class ListedServers : public testing::Test {
 protected:
  void List(int count, bool wakesDevice = false) {
    servers_.emplace(kUid, RandomId{1, 2}, wakesDevice);
    for (int i = 1; i <= count; ++i) EXPECT_TRUE(servers_->AddServer(Address(i), kStart));
  }
  DeviceServers::Server& Get(int number) { return *servers_->FindServer(Address(number)); }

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
  constexpr uint32_t kNobodyKnows = -1;
  struct Case {
    std::vector<Answer> answers;
    int atOnce;
    int later;
  };
  const Case cases[] = {
      {{{kUnknown}, {kUnknown}}, UIDL_ER_UNKNOWN_DEVICE, UIDL_ER_UNKNOWN_DEVICE},
      {{{kUnknown}, {kSilence}}, 0, 0},
      {{{kAsleep}, {kAsleep}}, UIDL_ER_DEVICE_ASLEEP, UIDL_ER_DEVICE_ASLEEP},
      {{{kAsleep}, {kSilence}}, 0, UIDL_ER_DEVICE_ASLEEP},
      {{{kAsleep, 5}, {kAwake, 100}}, 0, UIDL_ER_DEVICE_ASLEEP},
      {{{kAsleep, 100}, {kAwake, 5}}, 0, 0},
      {{{kAsleep, 100}, {kAwake, 5, 17}}, 0, UIDL_ER_DEVICE_ASLEEP},
      {{{kAsleep, 5}, {kUnknown}}, 0, UIDL_ER_DEVICE_ASLEEP},
      {{{kAsleep, kNobodyKnows}, {kUnknown}}, 0, 0},
      {{{kAsleep, 601}, {kAwake, 602}}, 0, 0},  // too long ago
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(&one - cases);
    for (const bool wakesDevice : {false, true}) {
      List(2, wakesDevice);
      for (int i = 0; i < 2; ++i) {
        if (one.answers[i].command == kSilence) continue;
        EXPECT_EQ(servers_->StorePresenceOrGetError(Write(one.answers[i]), Get(i + 1), kStart), 0);
      }
      const auto expected = [&](int failure) {
        return wakesDevice && failure == UIDL_ER_DEVICE_ASLEEP ? 0 : failure;
      };
      EXPECT_EQ(servers_->failureCode(kStart + seconds(1)), expected(one.atOnce));
      EXPECT_EQ(servers_->failureCode(kStart + milliseconds(2001)), expected(one.later));
    }
  }
}

TEST_F(ListedServers, HaveTwoSecondsToAnswerEvenIfListedLate) {
  List(2);
  servers_->StorePresenceOrGetError(Write({MSG_PRECHECK_SLEEPING}), Get(1), kStart);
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
    return ReadRefusalError(Write({command, static_cast<uint32_t>(result)}));
  };
  constexpr int kRefused = UIDL_ER_REFUSED_BY_SERVER;
  const std::tuple<int, int, int> cases[] = {{0, 0, 0},
                                             {-1, 0, UIDL_ER_DEVICE_FULL},
                                             {-5, 0, UIDL_ER_RELAY_LIMIT},
                                             {-6, kRefused, kRefused},
                                             {-7, 0, 0}};
  for (const auto& [result, ofDevice, ofRelay] : cases) {
    EXPECT_EQ(refusal(MSG_PRECHECK_ERR, result), ofDevice) << result;
    EXPECT_EQ(refusal(MSG_RLY_REQUEST_R, result), ofRelay) << result;
  }
}

TEST_F(ListedServers, TheFirstServerThatOffersARelayIsChosen) {
  List(3);
  const auto offer = [&](int number, int result) {
    servers_->ChooseRelayOrGetError(Write({MSG_RLY_REQUEST_R, static_cast<uint32_t>(result)}),
                                    Get(number));
    return Get(number).isChosenRelay;
  };
  EXPECT_FALSE(offer(1, -7));
  EXPECT_TRUE(offer(2, 0));
  EXPECT_FALSE(offer(3, 0));
  EXPECT_FALSE(offer(1, 0));
}

// Older servers don't know the query that wakes a device.
TEST_F(ListedServers, WakeTheDeviceIfTheirVersionAllowsThat) {
  for (const auto& [wakes, version, question, request] :
       {std::tuple(true, 18, MSG_PRECHECK, MSG_RLY_REQUEST),
        std::tuple(true, 19, MSG_PRECHECK2, MSG_RLY_REQUEST),
        std::tuple(true, 20, MSG_PRECHECK2, MSG_RLY_REQUEST2),
        std::tuple(false, 20, MSG_PRECHECK, MSG_RLY_REQUEST)}) {
    List(1, wakes);
    Get(1).protocolVersion = version;
    EXPECT_EQ(servers_->MakePresenceQuery(Get(1)).command(), question) << version;
    EXPECT_EQ(servers_->MakeRelayRequest(Get(1), false).command(), request) << version;
  }
}

}  // namespace
}  // namespace uidl
