// The rate control of version 1. The rate grows with each ack. It falls when packets are lost, or
// when delays show that packets queue up in the network.
#include <array>

#include "rux/core/rate_control.h"

namespace rux {
namespace {

using base::milliseconds;

// Measures how long it takes until the first transmission after the probe's start is acknowledged.
struct Probe {
  bool isArmed = false;
  bool hasArrived = false;
  bool hasTakenTooLong = false;
  uint16_t transmission = 0;  // number of the latest transmission when the probe was started
  Time start;
};

class VersionOneRateControl final : public RateControl {
 public:
  VersionOneRateControl(Traffic& traffic, const Options& options, Time now)
      : RateControl(traffic, options), roundStart_(now) {
    StartProbe(now);
  }

  void OnAck(const AckResult& ack, Time now) override;
  void OnNoDataToSend() override {
    if (phase_ != Phase::kRampUp) hadNothingToSend_ = true;
  }
  bool IsRampingUp() const override { return phase_ == Phase::kRampUp; }

 private:
  enum class Phase {
    kRampUp,           // the rate grows with the number of bytes that arrive
    kApproachCeiling,  // the rate grows a little with each ack, up to ceiling_
    // In these two phases, the rate changes once per round trip:
    kIncrease,
    kDecrease,
  };

  void AdjustRate(const AckResult& ack, Time now);
  void RampUp(const AckResult& ack, bool isTooFast, Time now);
  void ApproachCeiling(bool isTooFast, Time now);
  bool AdjustOncePerRound(const AckResult& ack, bool isLossy, Time now);
  void ClampRate();
  void RestartMeasurement(Time now);

  int ProbesPerRoundTrip() const;
  int64_t CountProbesInFlight() const;
  bool AreProbesLate() const;
  void StartProbe(Time now);
  void UpdateProbes(uint16_t latestArrived, Time now);
  void RemoveArrivedProbes();
  bool SlowDownIfCongested();

  Phase phase_ = Phase::kRampUp;
  int64_t ceiling_ = kMaxRate;
  int64_t step_ = kInitialRate;
  bool hadNothingToSend_ = false;
  // True if late probes have already reduced the rate in the current phase. They can do this only
  // once in kRampUp and once in kApproachCeiling.
  bool hasReactedToLateProbes_ = false;
  // In the phases kIncrease and kDecrease, the rate changes at the end of each round. A round ends
  // when a transmission with a higher number than roundMarker_ has arrived, or after one second.
  Time roundStart_;
  std::optional<uint16_t> roundMarker_;

  std::array<Probe, 50> probes_;
  size_t latestProbeIndex_ = 0;
  std::optional<uint16_t> latestProbedTransmission_;
  Time lastProbeTime_;
};

void VersionOneRateControl::OnAck(const AckResult& ack, Time now) {
  // If the data channel has sent nothing since the latest probe was started, restart the probe's
  // time measurement. Otherwise, the probe would count the pause before the next transmission as a
  // delay.
  if (latestProbedTransmission_ == traffic_.latestTransmission)
    probes_[latestProbeIndex_].start = now;
  if (options_.config.fixedRate) {
    ResetLossCounts();
    roundStart_ = now;
  } else {
    AdjustRate(ack, now);
  }
  if (!ack.isForData) return;
  UpdateProbes(ack.latestArrivedTransmission, now);
  if (traffic_.bytesInFlight > 0) {
    StartProbe(now);
  } else {
    // No data is in flight. Remove the probes that haven't ended, because they would count the
    // pause before the next transmission as a delay.
    std::ranges::replace_if(
        probes_, [](const Probe& probe) { return !probe.hasArrived; }, Probe{});
  }
}

void VersionOneRateControl::AdjustRate(const AckResult& ack, Time now) {
  constexpr int64_t kMaxFixedTolerance = 50'720;
  const int64_t tolerated =
      std::max(std::min(toleratedLossPerMille() / 10 * 1024, kMaxFixedTolerance),
               traffic_.sentBytes * toleratedLossPerMille() / 1000);
  const bool isLossy = traffic_.lostBytes > tolerated;
  const bool isLate = !hasReactedToLateProbes_ && AreProbesLate();
  if (phase_ == Phase::kRampUp) {
    if (isLate) hasReactedToLateProbes_ = true;
    RampUp(ack, isLate || isLossy, now);
  } else if (phase_ == Phase::kApproachCeiling) {
    if (isLate) hasReactedToLateProbes_ = true;
    ApproachCeiling(isLate || isLossy, now);
  } else if (!AdjustOncePerRound(ack, isLossy, now)) {
    return;
  }
  ClampRate();
}

void VersionOneRateControl::RampUp(const AckResult& ack, bool isTooFast, Time now) {
  if (isTooFast) {
    ceiling_ = rate_ / 2;
    rate_ /= 4;
    RestartMeasurement(now);
  } else if (rate_ < ceiling_) {
    rate_ +=
        static_cast<int64_t>(ack.newlyAcknowledgedBytes) * 1000 / traffic_.roundTrip.latest.count();
  } else {
    ceiling_ = rate_;
    step_ = rate_ / 20;
    rate_ /= 2;
    phase_ = Phase::kApproachCeiling;
    hasReactedToLateProbes_ = false;
    RestartMeasurement(now);
  }
}

void VersionOneRateControl::ApproachCeiling(bool isTooFast, Time now) {
  if (isTooFast) {
    ceiling_ = rate_;
    rate_ /= 2;
    step_ += 1024;
    RestartMeasurement(now);
  } else if (rate_ < ceiling_) {
    rate_ += 1024 * 1000 / traffic_.roundTrip.latest.count();
  } else {
    rate_ = ceiling_;
    step_ = ceiling_ / 10;
    phase_ = Phase::kIncrease;
    roundStart_ = now;
    roundMarker_ = traffic_.latestTransmission;
    RestartMeasurement(now);
  }
}

// Changes the rate once per round, which lasts about one round trip. Returns false if the current
// round isn't over yet.
bool VersionOneRateControl::AdjustOncePerRound(const AckResult& ack, bool isLossy, Time now) {
  const bool hasMarkerArrived =
      ack.isForData && roundMarker_ &&
      SubtractPacketNumbers(ack.latestArrivedTransmission, *roundMarker_) > 0;
  if (now - roundStart_ < milliseconds(1000) && !hasMarkerArrived) return false;
  roundStart_ = now;
  roundMarker_ = traffic_.latestTransmission;
  if (SlowDownIfCongested()) return true;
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

void VersionOneRateControl::ClampRate() {
  if (phase_ != Phase::kRampUp) {
    ResetLossCounts();
    hadNothingToSend_ = false;
  }
  step_ = std::min(step_, rate_ / 10);
  if (const int most = options_.config.maxRate) rate_ = std::min<int64_t>(rate_, most);
  rate_ = std::min(rate_, kMaxRate);
  if (rate_ >= kMinRate) return;
  rate_ = kMinRate;
  if (phase_ == Phase::kRampUp) return;
  phase_ = Phase::kRampUp;
  ceiling_ = kMaxRate;
  hadNothingToSend_ = false;
  traffic_.mustIgnoreLosses = true;
  ResetLossCounts();
}

void VersionOneRateControl::RestartMeasurement(Time now) {
  traffic_.mustResetAllowance = true;
  traffic_.mustIgnoreLosses = true;
  ResetLossCounts();
  RemoveArrivedProbes();
  StartProbe(now);
}

// Returns how many probes are started within the shortest round-trip time. About as many probes are
// in flight while the network isn't congested.
int VersionOneRateControl::ProbesPerRoundTrip() const {
  const int divisor = options_.config.detectorDivisor;
  return divisor ? std::max(14, 700 / divisor + 2) : 14;
}

int64_t VersionOneRateControl::CountProbesInFlight() const {
  return std::ranges::count_if(
      probes_, [](const Probe& probe) { return probe.isArmed && !probe.hasArrived; });
}

bool VersionOneRateControl::AreProbesLate() const {
  constexpr int kMaxProbesAtAll = 45;
  return CountProbesInFlight() > kMaxProbesAtAll ||
         std::ranges::count_if(probes_, &Probe::hasTakenTooLong) > 1;
}

// Starts a probe, unless the previous one is too recent. Because probes start at regular intervals,
// the number of probes in flight shows how long a round trip takes.
void VersionOneRateControl::StartProbe(Time now) {
  if (latestProbedTransmission_ == traffic_.latestTransmission) return;
  if (latestProbedTransmission_ &&
      now - lastProbeTime_ < traffic_.roundTrip.shortest / ProbesPerRoundTrip())
    return;
  latestProbedTransmission_ = traffic_.latestTransmission;
  lastProbeTime_ = now;
  latestProbeIndex_ = (latestProbeIndex_ + 1) % probes_.size();
  probes_[latestProbeIndex_] = {
      .isArmed = true, .transmission = traffic_.latestTransmission, .start = now};
}

void VersionOneRateControl::UpdateProbes(uint16_t latestArrived, Time now) {
  const milliseconds shortest = traffic_.roundTrip.shortest;
  const milliseconds limit =
      shortest < milliseconds(100) ? milliseconds(250) : 2 * shortest + milliseconds(50);
  for (Probe& probe : probes_) {
    if (!probe.isArmed || probe.hasArrived ||
        SubtractPacketNumbers(latestArrived, probe.transmission) <= 0)
      continue;
    probe.hasArrived = true;
    probe.hasTakenTooLong = now - probe.start > limit;
  }
}

void VersionOneRateControl::RemoveArrivedProbes() {
  for (Probe& probe : probes_) {
    if (probe.hasArrived) probe = {};
  }
}

bool VersionOneRateControl::SlowDownIfCongested() {
  const auto late = std::ranges::count_if(probes_, &Probe::hasTakenTooLong);
  const auto arrived = std::ranges::count_if(probes_, &Probe::hasArrived);
  const bool isCongested =
      late >= std::max<int64_t>(1, arrived / 5) || CountProbesInFlight() > 2 * ProbesPerRoundTrip();
  RemoveArrivedProbes();
  if (!isCongested || phase_ != Phase::kIncrease) return false;
  rate_ -= 3 * step_;
  step_ = step_ / 4 + 1024;
  return true;
}

}  // namespace

std::unique_ptr<RateControl> MakeVersionOneRateControl(Traffic& traffic, const Options& options,
                                                       Time now) {
  return std::make_unique<VersionOneRateControl>(traffic, options, now);
}

}  // namespace rux
