#include "uidl/link/pulse.h"

#include "uidl/kit.h"

namespace uidl {

void Pulse::OnHeard() {
  silentSeconds_ = 0;
  isHeard_ = true;
}

// The next time is rounded up to a multiple of the interval. All sessions are then due at the same
// time, so that the endpoint's thread wakes up only once for them.
Pulse::Beat Pulse::Work(Road road, Time now) {
  using std::chrono::seconds;
  constexpr seconds kKnockTime{5};  // how long to repeat punch messages while the device is silent
  constexpr milliseconds kKnockPeriod{500};
  constexpr seconds kPeriod{1};
  // Keep-alive messages are sent every other second. When no data has been received for longer than
  // this, they are sent every second.
  constexpr int kFewSilentSeconds = 4;
  const auto after = [&](Clock::duration period) {
    return Time((now.time_since_epoch() / period + 1) * period);
  };
  const bool knocks =
      role_ == Role::kClient && !isHeard_ && road < Road::kRelay && now - start_ < kKnockTime;
  due_ = after(knocks ? Clock::duration(kKnockPeriod) : Clock::duration(kPeriod));
  if (knocks) return Beat::kKnock;
  if (silentSeconds_ > silence_.count()) return Beat::kOver;
  if (!KeepsSilentDevices()) ++silentSeconds_;
  skipsAlive_ = !skipsAlive_ && silentSeconds_ <= kFewSilentSeconds;
  return skipsAlive_ ? Beat::kNone : Beat::kAlive;
}

}  // namespace uidl
