// The rate control of version 1. The rate grows with each ack. It falls when packets are lost, or
// when delays show that packets queue up in the network.
#include <array>

#include "rux/core/rate_control.h"

namespace rux {
namespace {

using base::milliseconds;

// Measures how long it takes until a transmission is acknowledged.
struct Probe {
  bool isArmed = false;
  bool hasArrived = false;
  bool isLate = false;
  uint16_t sequence = 0;
  Time start;
};

class RateControlOne final : public RateControl {
 public:
  RateControlOne(Traffic& traffic, const Options& options, Time now)
      : RateControl(traffic, options), lastEvaluation_(now) {
    ArmProbe(now);
  }

  void OnAck(const AckNews& ack, Time now) override;
  void OnNothingToSend() override {
    if (phase_ != Phase::kStart) hadNothingToSend_ = true;
  }
  bool IsGrowing() const override { return phase_ == Phase::kStart; }

 private:
  enum class Phase {
    kStart,   // the rate grows with the number of bytes that arrive
    kSearch,  // the rate grows a little with each ack, up to ceiling_
    // In these two phases, the rate changes once per round trip:
    kIncrease,
    kDecrease,
  };

  void Adjust(const AckNews& ack, Time now);
  void Start(const AckNews& ack, bool isTooFast, Time now);
  void Search(bool isTooFast, Time now);
  bool Hold(const AckNews& ack, bool isLossy, Time now);
  void Clamp();
  void Restart(Time now);

  int MostOnTheirWay() const;
  int64_t CountOnTheirWay() const;
  bool AreProbesLate() const;
  void ArmProbe(Time now);
  void ReadProbes(uint16_t latestArrived, Time now);
  void ClearProbes();
  bool IsCongested();

  Phase phase_ = Phase::kStart;
  int64_t ceiling_ = kHighest;
  int64_t step_ = kFirst;
  bool hadNothingToSend_ = false;
  bool hasBackedOff_ = false;  // in this phase
  Time lastEvaluation_;
  // The round ends when a transmission with a higher number than this has arrived.
  std::optional<uint16_t> marker_;

  std::array<Probe, 50> probes_;
  size_t latestProbePlace_ = 0;
  std::optional<uint16_t> latestProbe_;
  Time lastProbeTime_;
};

void RateControlOne::OnAck(const AckNews& ack, Time now) {
  // The latest probe ends when the next transmission is acknowledged. If nothing was sent since the
  // probe began, begin its time again: the next transmission may have had to wait for messages.
  if (latestProbe_ == traffic_.sequence) probes_[latestProbePlace_].start = now;
  if (options_.config.fixedRate) {
    ResetCounts();
    lastEvaluation_ = now;
  } else {
    Adjust(ack, now);
  }
  if (!ack.isOfData) return;
  ReadProbes(ack.latestArrived, now);
  if (traffic_.onItsWay > 0) {
    ArmProbe(now);
  } else {
    // No data is in flight. Remove the probes that haven't ended, because they would count the
    // pause before the next transmission as a delay.
    std::ranges::replace_if(
        probes_, [](const Probe& probe) { return !probe.hasArrived; }, Probe{});
  }
}

void RateControlOne::Adjust(const AckNews& ack, Time now) {
  constexpr int64_t kMostOfLittle = 50'720;
  const int64_t tolerated = std::max(std::min(lossPerMille() / 10 * 1024, kMostOfLittle),
                                     traffic_.sent * lossPerMille() / 1000);
  const bool isLossy = traffic_.lost > tolerated;
  const bool isLate = !hasBackedOff_ && AreProbesLate();
  if (phase_ == Phase::kStart) {
    if (isLate) hasBackedOff_ = true;
    Start(ack, isLate || isLossy, now);
  } else if (phase_ == Phase::kSearch) {
    if (isLate) hasBackedOff_ = true;
    Search(isLate || isLossy, now);
  } else if (!Hold(ack, isLossy, now)) {
    return;
  }
  Clamp();
}

void RateControlOne::Start(const AckNews& ack, bool isTooFast, Time now) {
  if (isTooFast) {
    ceiling_ = rate_ / 2;
    rate_ /= 4;
    Restart(now);
  } else if (rate_ < ceiling_) {
    rate_ += static_cast<int64_t>(ack.bytes) * 1000 / traffic_.roundTrip.latest.count();
  } else {
    ceiling_ = rate_;
    step_ = rate_ / 20;
    rate_ /= 2;
    phase_ = Phase::kSearch;
    hasBackedOff_ = false;
    Restart(now);
  }
}

void RateControlOne::Search(bool isTooFast, Time now) {
  if (isTooFast) {
    ceiling_ = rate_;
    rate_ /= 2;
    step_ += 1024;
    Restart(now);
  } else if (rate_ < ceiling_) {
    rate_ += 1024 * 1000 / traffic_.roundTrip.latest.count();
  } else {
    rate_ = ceiling_;
    step_ = ceiling_ / 10;
    phase_ = Phase::kIncrease;
    lastEvaluation_ = now;
    marker_ = traffic_.sequence;
    Restart(now);
  }
}

// Changes the rate at the end of a round. Returns false if the round isn't over yet.
bool RateControlOne::Hold(const AckNews& ack, bool isLossy, Time now) {
  const bool hasMarkerArrived = ack.isOfData && marker_ && Ahead(ack.latestArrived, *marker_) > 0;
  if (now - lastEvaluation_ < milliseconds(1000) && !hasMarkerArrived) return false;
  lastEvaluation_ = now;
  marker_ = traffic_.sequence;
  if (IsCongested()) return true;
  const bool wasIncreasing = phase_ == Phase::kIncrease;
  if (isLossy) {
    phase_ = Phase::kDecrease;
    rate_ -= step_;
    step_ = wasIncreasing ? step_ / 2 : step_ + 1024;
  } else if (!hadNothingToSend_) {
    phase_ = Phase::kIncrease;
    rate_ += step_;
    step_ = wasIncreasing ? step_ + 1024 : step_ / 2;
  }
  return true;
}

void RateControlOne::Clamp() {
  if (phase_ != Phase::kStart) {
    ResetCounts();
    hadNothingToSend_ = false;
  }
  step_ = std::min(step_, rate_ / 10);
  if (const int most = options_.config.maxRate) rate_ = std::min<int64_t>(rate_, most);
  rate_ = std::min(rate_, kHighest);
  if (rate_ >= kLowest) return;
  rate_ = kLowest;
  if (phase_ == Phase::kStart) return;
  phase_ = Phase::kStart;
  ceiling_ = kHighest;
  hadNothingToSend_ = false;
  traffic_.forgivesLosses = true;
  ResetCounts();
}

void RateControlOne::Restart(Time now) {
  traffic_.dropsAllowance = true;
  traffic_.forgivesLosses = true;
  ResetCounts();
  ClearProbes();
  ArmProbe(now);
}

// Returns the largest number of probes in flight that is normal when no packets queue up.
int RateControlOne::MostOnTheirWay() const {
  const int divisor = options_.config.detectorDivisor;
  return divisor ? std::max(14, 700 / divisor + 2) : 14;
}

int64_t RateControlOne::CountOnTheirWay() const {
  return std::ranges::count_if(
      probes_, [](const Probe& probe) { return probe.isArmed && !probe.hasArrived; });
}

bool RateControlOne::AreProbesLate() const {
  constexpr int kMostAtAll = 45;
  return CountOnTheirWay() > kMostAtAll || std::ranges::count_if(probes_, &Probe::isLate) > 1;
}

// Starts a probe, unless the previous one is too recent. Probes begin at regular intervals. So the
// number of probes in flight shows how long the round trip has become.
void RateControlOne::ArmProbe(Time now) {
  if (latestProbe_ == traffic_.sequence) return;
  if (latestProbe_ && now - lastProbeTime_ < traffic_.roundTrip.shortest / MostOnTheirWay()) return;
  latestProbe_ = traffic_.sequence;
  lastProbeTime_ = now;
  latestProbePlace_ = (latestProbePlace_ + 1) % probes_.size();
  probes_[latestProbePlace_] = {.isArmed = true, .sequence = traffic_.sequence, .start = now};
}

void RateControlOne::ReadProbes(uint16_t latestArrived, Time now) {
  const milliseconds shortest = traffic_.roundTrip.shortest;
  const milliseconds limit =
      shortest < milliseconds(100) ? milliseconds(250) : 2 * shortest + milliseconds(50);
  for (Probe& probe : probes_) {
    if (!probe.isArmed || probe.hasArrived || Ahead(latestArrived, probe.sequence) <= 0) continue;
    probe.hasArrived = true;
    probe.isLate = now - probe.start > limit;
  }
}

void RateControlOne::ClearProbes() {
  for (Probe& probe : probes_) {
    if (probe.hasArrived) probe = {};
  }
}

bool RateControlOne::IsCongested() {
  const auto late = std::ranges::count_if(probes_, &Probe::isLate);
  const auto arrived = std::ranges::count_if(probes_, &Probe::hasArrived);
  const bool isCongested =
      late >= std::max<int64_t>(1, arrived / 5) || CountOnTheirWay() > 2 * MostOnTheirWay();
  ClearProbes();
  if (!isCongested || phase_ != Phase::kIncrease) return false;
  rate_ -= 3 * step_;
  step_ = step_ / 4 + 1024;
  return true;
}

}  // namespace

std::unique_ptr<RateControl> MakeRateControlOne(Traffic& traffic, const Options& options,
                                                Time now) {
  return std::make_unique<RateControlOne>(traffic, options, now);
}

}  // namespace rux
