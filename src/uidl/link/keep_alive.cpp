#include "uidl/link/keep_alive.h"

#include "uidl/endpoint.h"

namespace uidl {

void KeepAlive::OnMessageReceived() {
  secondsWithoutMessage_ = 0;
  hasReceivedMessage_ = true;
}

KeepAlive::Action KeepAlive::NextAction(RouteKind route, Time now) {
  using std::chrono::seconds;
  // After the session has opened, a client sends punch messages for this long, or until the device
  // answers.
  constexpr seconds kPunchDuration{5};
  constexpr milliseconds kPunchInterval{500};
  constexpr seconds kCheckInterval{1};
  // Keep-alive messages are normally sent every other second. After this many seconds without a
  // message from the peer, they are sent every second.
  constexpr int kFewSilentSeconds = 4;
  const auto nextMultipleOf = [&](Clock::duration interval) {
    return Time((now.time_since_epoch() / interval + 1) * interval);
  };
  const bool isPunching = role_ == Role::kClient && !hasReceivedMessage_ &&
                          route < RouteKind::kRelay && now - startTime_ < kPunchDuration;
  // Round the time up to a multiple of the interval, so that all sessions are due at the same time.
  // The endpoint's thread then wakes up only once for all of them.
  nextDueTime_ = nextMultipleOf(isPunching ? Clock::duration(kPunchInterval)
                                           : Clock::duration(kCheckInterval));
  if (isPunching) return Action::kSendPunch;
  if (secondsWithoutMessage_ > timeout_.count()) return Action::kEndSession;
  if (!AreTimeoutsDisabled()) ++secondsWithoutMessage_;
  hasSkippedAlive_ = !hasSkippedAlive_ && secondsWithoutMessage_ <= kFewSilentSeconds;
  return hasSkippedAlive_ ? Action::kNone : Action::kSendAlive;
}

}  // namespace uidl
