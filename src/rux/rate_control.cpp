#include "rux/rate_control.h"

#include <algorithm>

namespace rux {

using base::milliseconds;

void RateControl::OnRoundTrip(milliseconds time) {
  roundTrip_ = std::max(time, milliseconds(1));
  shortest_ = std::min(shortest_, roundTrip_);
  const milliseconds limit = shortest_ < milliseconds(100)
                                 ? milliseconds(250)
                                 : std::min(2 * shortest_ + milliseconds(50), milliseconds(700));
  if (roundTrip_ > limit) ++late_;
}

void RateControl::OnLost(size_t bytes, int round) {
  if (round == round_) lost_ += bytes;
}

bool RateControl::IsTooFast() const {
  constexpr size_t kToleratedLoss = 5 * 1024;
  return late_ > 1 || lost_ > std::max(kToleratedLoss, sent_ / 20);
}

void RateControl::StartRound(base::Clock::time_point now) {
  ++round_;
  roundStart_ = now;
  sent_ = lost_ = 0;
  late_ = 0;
  hadNothingToSend_ = false;
}

void RateControl::OnAck(size_t bytes, base::Clock::time_point now) {
  const bool isTooFast = IsTooFast();
  const auto perSecond = [&](int64_t each) { return each * 1000 / roundTrip_.count(); };
  switch (phase_) {
    case Phase::kStart:
      if (isTooFast) {
        ceiling_ = rate_ / 2;
        rate_ /= 4;
        StartRound(now);
      } else if (rate_ < ceiling_) {
        rate_ += perSecond(bytes);
      } else {
        ceiling_ = rate_;
        rate_ /= 2;
        phase_ = Phase::kSearch;
        StartRound(now);
      }
      break;
    case Phase::kSearch:
      if (isTooFast) {
        ceiling_ = rate_;
        rate_ /= 2;
        StartRound(now);
      } else if (rate_ < ceiling_) {
        rate_ += perSecond(1024);
      } else {
        phase_ = Phase::kSteady;
        StartRound(now);
      }
      break;
    case Phase::kSteady:
      if (now - roundStart_ < std::min(roundTrip_, milliseconds(1000))) return;
      if (isTooFast) {
        rate_ -= rate_ / 8;
      } else if (!hadNothingToSend_) {
        rate_ += rate_ / 32 + 1024;
      }
      StartRound(now);
      break;
  }
  if (rate_ < kLowest && phase_ != Phase::kStart) {
    phase_ = Phase::kStart;
    ceiling_ = kHighest;
  }
  rate_ = std::clamp(rate_, kLowest, kHighest);
}

}  // namespace rux
