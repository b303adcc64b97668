#include "uidl/link/pulse.h"

#include "uidl/kit.h"

namespace uidl {

void Pulse::OnHeard() {
  silentSeconds_ = 0;
  isHeard_ = true;
}

// All sessions do this at the same time, so that the thread wakes up once.
Pulse::Beat Pulse::Work(Road road, Time now) {
  using std::chrono::seconds;
  constexpr seconds kKnockTime{5};  // how long a device that stays silent is knocked at
  constexpr milliseconds kKnockPeriod{500};
  constexpr seconds kPeriod{1};
  constexpr int kFewSilentSeconds = 4;  // until then, every other second is enough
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
