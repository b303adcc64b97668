// What keeps a session alive, in a time of its own.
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
  std::chrono::seconds lived{0};  // until it was over
};

// A session in its first minutes. The other end is heard each second until it falls silent.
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

TEST(APulse, SaysThatThisEndIsThere) {
  for (const Role role : {Role::kClient, Role::kDevice}) {
    Pulse pulse(role, 60s);
    const Sent sent = Live(pulse, Road::kP2p, 100s, 100s);
    EXPECT_EQ(sent.alive, 50);  // every other second
    EXPECT_EQ(sent.knocks, 0);
    EXPECT_EQ(sent.lived, 99s);
  }
}

// What it says may have got lost: it says so more often.
TEST(APulse, EndsAfterTheSilenceThatIsAllowed) {
  for (const auto silence : {1s, 5s, 60s}) {
    Pulse pulse(Role::kDevice, 30s);
    pulse.SetSilence(silence);
    const Sent sent = Live(pulse, Road::kRelay, 10s, 1h);
    EXPECT_GE(sent.lived, 10s + silence);
    EXPECT_LE(sent.lived, 12s + silence);
    EXPECT_GE(sent.alive, 5 + silence.count() - 3);
  }
}

// Its messages may not get through the device's router yet.
TEST(APulse, KnocksAtDevicesThatHaveNotBeenHeard) {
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
