// The rate control of version 2. It works in rounds of about one round trip. At the end of each
// round, it compares the rate with the amount of data that has arrived.
#include <utility>

#include "rux/core/rate_control.h"
#include "rux/library.h"

namespace rux {
namespace {

using base::milliseconds;

class VersionTwoRateControl final : public RateControl {
 public:
  VersionTwoRateControl(Traffic& traffic, const Options& options, Time now)
      : RateControl(traffic, options), roundStart_(ToMs(now)), measurementStart_(ToMs(now)) {}

  void OnAck(const AckResult& ack, Time now) override;
  void OnNoDataToSend() override { ++timesWithoutData_; }
  void OnKeepAlive(Time now) override;
  bool IsRampingUp() const override {
    return phase_ == Phase::kDoubleRate || phase_ == Phase::kIncreaseByQuarter;
  }
  std::optional<size_t> RecommendedSendBufferSize() const override;

 private:
  enum class Phase { kDoubleRate, kIncreaseByQuarter, kIncreaseByStep, kDecreaseByStep };

  // The times in this class are whole milliseconds. Acks that arrive within the same millisecond
  // are evaluated together.
  static int64_t ToMs(Time time) {
    return std::chrono::duration_cast<milliseconds>(time.time_since_epoch()).count();
  }
  int64_t latestRoundTripMs() const { return traffic_.roundTrip.latest.count(); }
  int64_t shortestRoundTripMs() const { return traffic_.roundTrip.shortest.count(); }
  int64_t MaxAllowedRate() const {
    const int most = options_.config.maxRate;
    return most > 0 ? std::min<int64_t>(most, kMaxRate) : kMaxRate;
  }
  int64_t RoundTripWithMargin() const;
  int64_t MaxRoundLength() const { return std::min<int64_t>(RoundTripWithMargin() + 100, 1000); }

  void EnterStall(const AckResult& ack, int64_t now);
  void LeaveStall(int64_t now);
  void CountAcknowledgedBytes(const AckResult& ack);
  bool UsesAcksOfMessages(int64_t now);
  // Returns how many bytes of new data were sent in this round, minus the bytes of data that were
  // acknowledged in it. Retransmissions don't count as new data.
  int64_t NewBytesInFlight() const {
    return traffic_.newBytes - newBytesAtRoundStart_ - newBytesArrived_;
  }
  void StartRound(int64_t now);
  bool IsRoundOver(const AckResult& ack, int64_t length) const;
  int64_t EndRound(const AckResult& ack, int64_t length);
  int64_t ToleratedLoss() const;
  void RampUp(int64_t arrivalRate, int64_t length, int64_t now);
  void AdjustByStep(int64_t length, int64_t now);
  void MeasureArrivalRate(int64_t now);
  bool IsTooFast(int64_t roundLength);
  void ClampRate(int64_t now);
  void RestartArrivalMeasurement(int64_t now);
  // Starts new measurements, which ignore losses among the packets that are in flight now.
  void RestartMeasurements(int64_t now);
  void MarkRoundEnd() { roundMarker_ = traffic_.latestTransmission; }

  Phase phase_ = Phase::kDoubleRate;
  int64_t step_ = kInitialRate;
  int timesWithoutData_ = 0;

  // The current round, which lasts about one round trip:
  int64_t roundStart_;
  // How many bytes the peer has acknowledged since roundStart_, on the message channel and the data
  // channel together.
  int64_t roundBytes_ = 0;
  int64_t roundMessageBytes_ = 0;     // the part of roundBytes_ that belongs to the message channel
  int64_t newBytesAtRoundStart_ = 0;  // the value of traffic_.newBytes at roundStart_
  // How many bytes the peer has acknowledged since roundStart_ on the data channel. Isn't increased
  // while newBytesMarker_ is set.
  int64_t newBytesArrived_ = 0;
  // Number of the latest transmission at roundStart_. The round ends when a later transmission has
  // arrived, or at the latest after MaxRoundLength().
  uint16_t roundMarker_ = 0;
  // Set to the number of the latest transmission when new measurements begin. Reset when a later
  // transmission has arrived. Until then, acks confirm only data from before the measurements.
  std::optional<uint16_t> newBytesMarker_;

  int64_t averageRoundBytes_ = 0;              // 0 until a round has ended
  int64_t averageArrivalRate_ = kInitialRate;  // in bytes per second, average over several rounds
  int64_t peerReceiveRate_ = 0;  // rate at which the peer receives, in bytes per second

  // The rate at which bytes arrive is measured over periods of at least one second. If the stream
  // runs out of data to send, the measurement starts again.
  int64_t measurementStart_;
  int64_t measurementBytes_ = 0;
  int64_t measuredArrivalRate_ = 0;

  bool usedAcksOfMessages_ = false;
  // The value of traffic_.latestTransmission when UsesAcksOfMessages was last called.
  uint16_t latestDataTransmission_ = 0;
  int64_t latestDataTime_ = 0;  // when latestDataTransmission_ last changed
  std::optional<int64_t> rateBeforeStall_;
};

void VersionTwoRateControl::OnAck(const AckResult& ack, Time time) {
  const int64_t now = ToMs(time);
  CountAcknowledgedBytes(ack);
  if (!ack.isForData && !UsesAcksOfMessages(now)) return;
  if (ack.idleAcks > std::clamp<int64_t>(1000 / latestRoundTripMs() + 1, 2, 20))
    return EnterStall(ack, now);
  if (rateBeforeStall_) LeaveStall(now);

  const int64_t length = now - roundStart_;
  if (length < 1) return;  // evaluate this ack together with the following ones
  if (options_.config.fixedRate) {
    ResetLossCounts();
    roundStart_ = now;
    return;
  }
  if (!IsRoundOver(ack, length)) return;
  const int64_t arrivalRate = EndRound(ack, length);
  if (IsRampingUp()) {
    RampUp(arrivalRate, length, now);
  } else {
    AdjustByStep(length, now);
  }
  ClampRate(now);
  StartRound(now);
  timesWithoutData_ = 0;
}

// Returns whether an ack for the message channel may change the rate. Normally, only acks for the
// data channel do this. But while the data channel is idle and messages are waiting to be sent, the
// acks for the message channel are used instead.
bool VersionTwoRateControl::UsesAcksOfMessages(int64_t now) {
  if (std::exchange(latestDataTransmission_, traffic_.latestTransmission) !=
      traffic_.latestTransmission)
    latestDataTime_ = now;
  const bool isDataChannelIdle =
      traffic_.bytesInFlight == 0 || now - latestDataTime_ > MaxRoundLength();
  const bool usesAcks = traffic_.areMessagesWaiting && isDataChannelIdle;
  if (usesAcks && !usedAcksOfMessages_) RestartMeasurements(now);
  return std::exchange(usedAcksOfMessages_, usesAcks) && usesAcks;
}

void VersionTwoRateControl::CountAcknowledgedBytes(const AckResult& ack) {
  const auto bytes = static_cast<int64_t>(ack.newlyAcknowledgedBytes);
  roundBytes_ += bytes;
  measurementBytes_ += bytes;
  if (!ack.isForData) {
    roundMessageBytes_ += bytes;
    return;
  }
  if (newBytesMarker_ && SubtractPacketNumbers(ack.latestArrivedTransmission, *newBytesMarker_) > 0)
    newBytesMarker_.reset();
  if (!newBytesMarker_ && NewBytesInFlight() >= bytes) newBytesArrived_ += bytes;
}

void VersionTwoRateControl::StartRound(int64_t now) {
  roundStart_ = now;
  roundBytes_ = roundMessageBytes_ = newBytesArrived_ = 0;
  newBytesAtRoundStart_ = traffic_.newBytes;
}

// Reduces the rate to a minimum. Called when the peer still sends acks, but these report that no
// data arrives.
void VersionTwoRateControl::EnterStall(const AckResult& ack, int64_t now) {
  constexpr int64_t kStalledRate = 2048;
  if (!rateBeforeStall_) {
    const int64_t base = measuredArrivalRate_ ? measuredArrivalRate_ : ack.peerReceiveRate;
    rateBeforeStall_ = std::max(kInitialRate, base * (toleratedLossPerMille() / 10 + 105) / 100);
    traffic_.mustResetAllowance = true;
    averageRoundBytes_ = 0;
    RestartMeasurements(now);
    RestartArrivalMeasurement(now);
  }
  rate_ = kStalledRate;
}

void VersionTwoRateControl::LeaveStall(int64_t now) {
  if (rate_ < *rateBeforeStall_) {
    rate_ = *rateBeforeStall_;
    step_ = 1024;
  } else {
    step_ /= 2;
  }
  rateBeforeStall_.reset();
  averageRoundBytes_ = 0;
  RestartMeasurements(now);
  RestartArrivalMeasurement(now);
}

void VersionTwoRateControl::RestartMeasurements(int64_t now) {
  MarkRoundEnd();
  StartRound(now);
  newBytesMarker_ = traffic_.latestTransmission;
  traffic_.mustRequestAck = true;
  traffic_.mustIgnoreLosses = true;
  ResetLossCounts();
}

int64_t VersionTwoRateControl::RoundTripWithMargin() const {
  return std::min(2 * std::max<int64_t>(shortestRoundTripMs(), 150) + 50,
                  shortestRoundTripMs() + 300);
}

bool VersionTwoRateControl::IsRoundOver(const AckResult& ack, int64_t length) const {
  if (ack.isForData ? SubtractPacketNumbers(ack.latestArrivedTransmission, roundMarker_) > 0
                    : length > latestRoundTripMs())
    return true;
  return length >= MaxRoundLength();
}

// Evaluates a round that is over. Returns how many bytes per second have arrived in it.
int64_t VersionTwoRateControl::EndRound(const AckResult& ack, int64_t length) {
  const int64_t arrivalRate = roundBytes_ * 1000 / length;
  averageArrivalRate_ = (averageArrivalRate_ * 75 + arrivalRate * 25) / 100;
  averageRoundBytes_ =
      averageRoundBytes_ == 0 ? roundBytes_ : (averageRoundBytes_ + roundBytes_) / 2;
  // Add the messages, because the rate that the peer reports includes only data.
  peerReceiveRate_ = ack.peerReceiveRate + roundMessageBytes_ * 1000 / length;
  MarkRoundEnd();
  traffic_.mustRequestAck = true;
  return arrivalRate;
}

// Returns how many bytes can be lost in a round before the rate is reduced.
int64_t VersionTwoRateControl::ToleratedLoss() const {
  const int64_t share = traffic_.sentBytes * toleratedLossPerMille() / 1000;
  const int64_t least = toleratedLossPerMille() / 10 * 1024;
  return IsRampingUp() ? least + share : std::max(least, share);
}

void VersionTwoRateControl::RampUp(int64_t arrivalRate, int64_t length, int64_t now) {
  const bool mustStop = traffic_.lostBytes > ToleratedLoss() || rate_ >= MaxAllowedRate();
  // If the stream ran out of data to send, this round doesn't show how much the network can carry.
  // So don't change the rate.
  if (timesWithoutData_ > 0 && !mustStop) return;
  // Add the tolerated loss, so that it doesn't make the network look slower than it is.
  const int64_t deliveredRate = arrivalRate + ToleratedLoss() * 1000 / length;
  if (phase_ == Phase::kDoubleRate) {
    if (!mustStop && rate_ <= 2 * std::max(deliveredRate, kInitialRate)) {
      rate_ *= 2;
      return;
    }
    step_ = 1024;
    phase_ = Phase::kIncreaseByQuarter;
  } else {
    if (!mustStop && rate_ <= deliveredRate * 3 / 2) {
      rate_ += rate_ / 4;
      return;
    }
    rate_ = std::max(arrivalRate, peerReceiveRate_);
    step_ = rate_ / 10;
    phase_ = Phase::kIncreaseByStep;
    traffic_.mustResetAllowance = true;
    measurementBytes_ = 0;
    measurementStart_ = now;
  }
  traffic_.mustIgnoreLosses = true;
  ResetLossCounts();
  newBytesMarker_ = traffic_.latestTransmission;
}

void VersionTwoRateControl::AdjustByStep(int64_t length, int64_t now) {
  MeasureArrivalRate(now);
  const bool isTooMuch = IsTooFast(length) || traffic_.lostBytes > ToleratedLoss();
  if (isTooMuch) {
    if (phase_ == Phase::kIncreaseByStep) {
      phase_ = Phase::kDecreaseByStep;
      step_ /= 2;
      rate_ -= step_;
    }
    rate_ -= step_;
    step_ += 1024;
  } else if (phase_ == Phase::kDecreaseByStep) {
    phase_ = Phase::kIncreaseByStep;
    step_ /= 2;
    if (timesWithoutData_ == 0) rate_ += step_;
  } else if (timesWithoutData_ == 0) {
    rate_ += step_;
    step_ += 1024;
  }
  ResetLossCounts();
}

void VersionTwoRateControl::MeasureArrivalRate(int64_t now) {
  if (timesWithoutData_ > 0) return RestartArrivalMeasurement(now);
  const int64_t span = now - measurementStart_;
  if (span < 1000) return;
  measuredArrivalRate_ = measurementBytes_ * 1000 / span;
  measurementBytes_ = 0;
  measurementStart_ = now;
}

void VersionTwoRateControl::RestartArrivalMeasurement(int64_t now) {
  measurementStart_ = now;
  measurementBytes_ = measuredArrivalRate_ = 0;
}

// Returns whether the stream sends faster than data has recently arrived. This is the case if too
// much data was sent in this round, or if too much data is in flight.
bool VersionTwoRateControl::IsTooFast(int64_t roundLength) {
  const int64_t trip = RoundTripWithMargin();
  const int64_t reserve = toleratedLossPerMille() / 10;
  const int64_t allowed = 1024 + std::max(peerReceiveRate_, kInitialRate) * (reserve + 100) / 100;
  int64_t burst = allowed * trip / 1000;
  if (burst < averageRoundBytes_) burst = (burst + averageRoundBytes_) / 2;
  burst = std::max(burst, kInitialRate);

  const int64_t fourTrips = 4 * std::max<int64_t>(shortestRoundTripMs(), 150);
  const auto isWayFull = [&](int64_t mostMs) {
    return traffic_.bytesInFlight > allowed * std::min(fourTrips, mostMs) / 1000;
  };
  if (burst < traffic_.sentBytes || allowed * 300 / 1000 + burst < NewBytesInFlight()) return true;
  if (NewBytesInFlight() > burst && isWayFull(1000)) return true;
  if (latestRoundTripMs() > trip + 300 && isWayFull(1500)) return true;
  if (measuredArrivalRate_ == 0) return false;
  measuredArrivalRate_ = std::max(measuredArrivalRate_, kInitialRate);
  const int64_t span = roundLength + std::clamp<int64_t>(roundLength / 10, 5, 50);
  const int64_t most =
      std::max(measuredArrivalRate_ * (reserve + 105) / 100, allowed) * span / 1000;
  return std::max<int64_t>(most, 5120) < traffic_.sentBytes;
}

void VersionTwoRateControl::ClampRate(int64_t now) {
  rate_ = std::max<int64_t>(rate_, 1024);
  step_ = std::min(step_, rate_ / 10);
  rate_ = std::max<int64_t>(std::min(rate_, MaxAllowedRate()), options_.config.minRate);
  if (rate_ >= kMinRate) return;
  rate_ = kMinRate;
  if (phase_ == Phase::kDoubleRate) return;
  Log(Version::kTwo, "****Restart Wnd***** %d - %lld\n", static_cast<int>(phase_),
      static_cast<long long>(rate_));
  phase_ = Phase::kDoubleRate;
  step_ = 1024;
  traffic_.mustResetAllowance = true;
  averageRoundBytes_ = 0;
  RestartMeasurements(now);
  RestartArrivalMeasurement(now);
}

void VersionTwoRateControl::OnKeepAlive(Time now) {
  averageRoundBytes_ = 0;
  rateBeforeStall_.reset();
  RestartMeasurements(ToMs(now));
}

std::optional<size_t> VersionTwoRateControl::RecommendedSendBufferSize() const {
  if (IsRampingUp()) return std::nullopt;
  const int64_t span = std::min<int64_t>(latestRoundTripMs() + 50, 1000);
  return std::clamp<int64_t>(averageArrivalRate_ * 130 / 100 * span / 1000, 51'200, 4'194'304);
}

}  // namespace

std::unique_ptr<RateControl> MakeVersionTwoRateControl(Traffic& traffic, const Options& options,
                                                       Time now) {
  return std::make_unique<VersionTwoRateControl>(traffic, options, now);
}

}  // namespace rux
