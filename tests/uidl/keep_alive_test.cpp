// Tests the keep-alive of a session, with simulated time.
#include "uidl/link/keep_alive.h"

#include <gtest/gtest.h>

namespace uidl {
namespace {

using namespace std::chrono_literals;
using Time = KeepAlive::Time;
using Action = KeepAlive::Action;

constexpr Time kStart(1h);

struct SimulationResult {
  int aliveMessages = 0;
  int punches = 0;
  std::chrono::seconds duration{0};  // how long the session was open
};

// Simulates a session. The peer sends data once a second, but only for the first receivingFor
// seconds.
SimulationResult SimulateSession(KeepAlive& keepAlive, RouteKind route,
                                 std::chrono::seconds receivingFor, std::chrono::seconds limit) {
  keepAlive.OnSessionOpened(kStart);
  SimulationResult result;
  for (auto messageTime = 0s; keepAlive.nextDueTime() < kStart + limit;) {
    const Time now = keepAlive.nextDueTime();
    for (; messageTime < receivingFor && kStart + messageTime <= now; ++messageTime)
      keepAlive.OnMessageReceived();
    const Action action = keepAlive.NextAction(route, now);
    EXPECT_GT(keepAlive.nextDueTime(), now);
    result.aliveMessages += action == Action::kSendAlive;
    result.punches += action == Action::kSendPunch;
    result.duration = std::chrono::floor<std::chrono::seconds>(now - kStart);
    if (action == Action::kEndSession) break;
  }
  return result;
}

TEST(KeepAlive, SendsAMessageEveryOtherSecond) {
  for (const Role role : {Role::kClient, Role::kDevice}) {
    KeepAlive keepAlive(role, 60s);
    const SimulationResult result = SimulateSession(keepAlive, RouteKind::kP2p, 100s, 100s);
    EXPECT_EQ(result.aliveMessages, 50);  // a message every other second for 100 seconds
    EXPECT_EQ(result.punches, 0);
    EXPECT_EQ(result.duration, 99s);
  }
}

// While no data arrives, keep-alive messages are sent every second, since earlier ones may have
// been lost.
TEST(KeepAlive, EndsTheSessionAfterTheTimeout) {
  for (const auto timeout : {1s, 5s, 60s}) {
    KeepAlive keepAlive(Role::kDevice, 30s);
    keepAlive.SetTimeout(timeout);
    const SimulationResult result = SimulateSession(keepAlive, RouteKind::kRelay, 10s, 1h);
    EXPECT_GE(result.duration, 10s + timeout);
    EXPECT_LE(result.duration, 12s + timeout);
    EXPECT_GE(result.aliveMessages, 5 + timeout.count() - 3);
  }
}

// The client's messages may not get through the device's router yet.
TEST(KeepAlive, RepeatsPunchMessagesUntilTheDeviceAnswers) {
  const struct {
    Role role;
    RouteKind route;
    std::chrono::seconds receivingFor;
    int punches;
  } kCases[] = {{Role::kClient, RouteKind::kP2p, 0s, 10},  {Role::kClient, RouteKind::kLan, 0s, 10},
                {Role::kClient, RouteKind::kRelay, 0s, 0}, {Role::kClient, RouteKind::kNone, 0s, 0},
                {Role::kClient, RouteKind::kP2p, 1s, 0},   {Role::kDevice, RouteKind::kP2p, 0s, 0}};
  for (const auto& [role, route, receivingFor, punches] : kCases) {
    KeepAlive keepAlive(role, 60s);
    EXPECT_EQ(SimulateSession(keepAlive, route, receivingFor, 20s).punches, punches) << int(route);
  }
}

}  // namespace
}  // namespace uidl
