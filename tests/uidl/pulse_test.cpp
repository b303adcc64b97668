// Tests the keep-alive of a session, with simulated time.
#include "uidl/link/pulse.h"

#include <gtest/gtest.h>

namespace uidl {
namespace {

using namespace std::chrono_literals;
using Time = Pulse::Time;
using Beat = Pulse::Beat;

constexpr Time kStart(1h);

struct Sent {
  int alive = 0;
  int knocks = 0;
  std::chrono::seconds lived{0};  // how long the session was open
};

// Simulates a session. The peer sends data once a second, but only for the first receivingFor
// seconds.
Sent Live(Pulse& pulse, Road road, std::chrono::seconds silentFrom, std::chrono::seconds end) {
  pulse.Start(kStart);
  Sent sent;
  for (auto heard = 0s; pulse.due() < kStart + end;) {
    const Time now = pulse.due();
    for (; heard < silentFrom && kStart + heard <= now; ++heard) pulse.OnHeard();
    const Beat beat = pulse.Work(road, now);
    EXPECT_GT(pulse.due(), now);
    sent.alive += beat == Beat::kAlive;
    sent.knocks += beat == Beat::kKnock;
    sent.lived = std::chrono::floor<std::chrono::seconds>(now - kStart);
    if (beat == Beat::kOver) break;
  }
  return sent;
}

TEST(KeepAlive, SendsAMessageEveryOtherSecond) {
  for (const Role role : {Role::kClient, Role::kDevice}) {
    Pulse pulse(role, 60s);
    const Sent sent = Live(pulse, Road::kP2p, 100s, 100s);
    EXPECT_EQ(sent.alive, 50);  // a message every other second for 100 seconds
    EXPECT_EQ(sent.knocks, 0);
    EXPECT_EQ(sent.lived, 99s);
  }
}

// While no data arrives, keep-alive messages are sent every second, since earlier ones may have
// been lost.
TEST(KeepAlive, EndsTheSessionAfterTheTimeout) {
  for (const auto silence : {1s, 5s, 60s}) {
    Pulse pulse(Role::kDevice, 30s);
    pulse.SetSilence(silence);
    const Sent sent = Live(pulse, Road::kRelay, 10s, 1h);
    EXPECT_GE(sent.lived, 10s + silence);
    EXPECT_LE(sent.lived, 12s + silence);
    EXPECT_GE(sent.alive, 5 + silence.count() - 3);
  }
}

// The client's messages may not get through the device's router yet.
TEST(KeepAlive, RepeatsPunchMessagesUntilTheDeviceAnswers) {
  const struct {
    Role role;
    Road road;
    std::chrono::seconds heard;
    int knocks;
  } kCases[] = {{Role::kClient, Road::kP2p, 0s, 10},  {Role::kClient, Road::kLan, 0s, 10},
                {Role::kClient, Road::kRelay, 0s, 0}, {Role::kClient, Road::kNone, 0s, 0},
                {Role::kClient, Road::kP2p, 1s, 0},   {Role::kDevice, Road::kP2p, 0s, 0}};
  for (const auto& [role, road, heard, knocks] : kCases) {
    Pulse pulse(role, 60s);
    EXPECT_EQ(Live(pulse, road, heard, 20s).knocks, knocks) << int(road);
  }
}

}  // namespace
}  // namespace uidl
