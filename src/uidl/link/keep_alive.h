// Decides when a session sends keep-alive messages, and when it ends because no message was
// received. The peer's keep-alive messages count, too.
#pragma once

#include "base/clock.h"
#include "uidl/link/peer_abilities.h"

namespace uidl {

class KeepAlive {
 public:
  using Time = base::Clock::time_point;
  enum class Action { kNone, kSendAlive, kSendPunch, kEndSession };

  KeepAlive(Role role, std::chrono::seconds timeout) : role_(role), timeout_(timeout) {}

  // Called when the session gets its first route.
  void OnSessionOpened(Time now) { startTime_ = nextDueTime_ = now; }
  void OnMessageReceived();
  // Returns what the session has to do now. Must be called again at nextDueTime.
  Action NextAction(RouteKind route, Time now);
  Time nextDueTime() const { return nextDueTime_; }

  // Sets how long the session stays open while no message is received.
  void SetTimeout(std::chrono::seconds timeout) { timeout_ = timeout; }
  int secondsWithoutMessage() const { return secondsWithoutMessage_; }

 private:
  const Role role_;
  std::chrono::seconds timeout_;
  Time startTime_;
  Time nextDueTime_;
  bool hasReceivedMessage_ = false;
  int secondsWithoutMessage_ = 0;
  bool hasSkippedAlive_ = false;
};

}  // namespace uidl
