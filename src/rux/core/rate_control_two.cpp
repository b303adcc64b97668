// The rate control of version 2. It works in rounds of about one round trip. At the end of each
// round, it compares the rate with the amount of data that has arrived.
#include <utility>

#include "rux/core/rate_control.h"
#include "rux/kit.h"

namespace rux {
namespace {

using base::milliseconds;

class RateControlTwo final : public RateControl {
 public:
  RateControlTwo(Traffic& traffic, const Options& options, Time now)
      : RateControl(traffic, options), roundStart_(Ms(now)), secondStart_(Ms(now)) {}

  void OnAck(const AckNews& ack, Time now) override;
  void OnNothingToSend() override { ++nothingToSend_; }
  void OnTick(Time now) override;
  bool IsGrowing() const override { return phase_ == Phase::kDouble || phase_ == Phase::kSearch; }
  std::optional<size_t> Limit() const override;

 private:
  enum class Phase { kDouble, kSearch, kIncrease, kDecrease };

  // The times in this class are whole milliseconds. Several acks can arrive in one millisecond;
  // they are counted together.
  static int64_t Ms(Time time) {
    return std::chrono::duration_cast<milliseconds>(time.time_since_epoch()).count();
  }
  int64_t latestTrip() const { return traffic_.roundTrip.latest.count(); }
  int64_t shortestTrip() const { return traffic_.roundTrip.shortest.count(); }
  int64_t Highest() const {
    const int most = options_.config.maxRate;
    return most > 0 ? std::min<int64_t>(most, kHighest) : kHighest;
  }
  int64_t TripWithReserve() const;
  int64_t LongestRound() const { return std::min<int64_t>(TripWithReserve() + 100, 1000); }

  void Stall(const AckNews& ack, int64_t now);
  void Resume(int64_t now);
  void CountArrival(const AckNews& ack);
  bool IsLedByMessages(int64_t now);
  // Returns how many bytes were sent for the first time in this round and haven't arrived yet.
  int64_t NewOnItsWay() const { return traffic_.newData - firstNew_ - newArrived_; }
  void StartRound(int64_t now);
  bool IsRoundOver(const AckNews& ack, int64_t length) const;
  int64_t EndRound(const AckNews& ack, int64_t length);
  int64_t Tolerated() const;
  void Grow(int64_t arrivalRate, int64_t length, int64_t now);
  void Hold(int64_t length, int64_t now);
  void MeasureSecond(int64_t now);
  bool IsTooFast(int64_t roundLength);
  void Clamp(int64_t now);
  void ForgetSecond(int64_t now);
  // Starts new measurements, which ignore losses among the packets that are in flight now.
  void StartAnew(int64_t now);
  void Mark() { mark_ = traffic_.sequence; }

  Phase phase_ = Phase::kDouble;
  int64_t step_ = kFirst;
  int nothingToSend_ = 0;

  // The current round:
  int64_t roundStart_;
  int64_t arrived_ = 0;          // bytes of both channels that have arrived
  int64_t messagesArrived_ = 0;  // bytes of the message channel that have arrived
  int64_t firstNew_ = 0;
  int64_t newArrived_ = 0;  // bytes that were first sent in this round and have arrived
  // The round ends when a transmission with a higher number than this has arrived.
  uint16_t mark_ = 0;
  // Until a transmission with a higher number than this arrives, acks are for earlier rounds.
  std::optional<uint16_t> begin_;

  // Averages over several rounds, and the rate that the peer has reported last:
  int64_t usualArrived_ = 0;
  int64_t usualRate_ = kFirst;
  int64_t peerRate_ = 0;

  // Measures how fast data arrives, over a second or more in which there is always data to send:
  int64_t secondStart_;
  int64_t secondBytes_ = 0;
  int64_t measuredRate_ = 0;

  bool wasLedByMessages_ = false;
  // The latest transmission on the data channel, and the time of the first message ack after it:
  uint16_t dataSequence_ = 0;
  int64_t dataSent_ = 0;
  std::optional<int64_t> rateBeforeStall_;
};

void RateControlTwo::OnAck(const AckNews& ack, Time time) {
  const int64_t now = Ms(time);
  CountArrival(ack);
  if (!ack.isOfData && !IsLedByMessages(now)) return;
  if (ack.idleAcks > std::clamp<int64_t>(1000 / latestTrip() + 1, 2, 20)) return Stall(ack, now);
  if (rateBeforeStall_) Resume(now);

  const int64_t length = now - roundStart_;
  if (length < 1) return;  // count this ack together with the following ones
  if (options_.config.fixedRate) {
    ResetCounts();
    roundStart_ = now;
    return;
  }
  if (!IsRoundOver(ack, length)) return;
  const int64_t arrivalRate = EndRound(ack, length);
  if (IsGrowing()) {
    Grow(arrivalRate, length, now);
  } else {
    Hold(length, now);
  }
  Clamp(now);
  StartRound(now);
  nothingToSend_ = 0;
}

// Returns whether the rate is currently controlled by the acks of messages. These acks are useful
// only while more messages are waiting to be sent. The acks of data are better, so they are used as
// long as data is being sent.
bool RateControlTwo::IsLedByMessages(int64_t now) {
  if (std::exchange(dataSequence_, traffic_.sequence) != traffic_.sequence) dataSent_ = now;
  const bool dataRests = traffic_.onItsWay == 0 || now - dataSent_ > LongestRound();
  const bool isLed = traffic_.messagesWait && dataRests;
  if (isLed && !wasLedByMessages_) StartAnew(now);
  return std::exchange(wasLedByMessages_, isLed) && isLed;
}

void RateControlTwo::CountArrival(const AckNews& ack) {
  const auto bytes = static_cast<int64_t>(ack.bytes);
  arrived_ += bytes;
  secondBytes_ += bytes;
  if (!ack.isOfData) {
    messagesArrived_ += bytes;
    return;
  }
  if (begin_ && Ahead(ack.latestArrived, *begin_) > 0) begin_.reset();
  if (!begin_ && NewOnItsWay() >= bytes) newArrived_ += bytes;
}

void RateControlTwo::StartRound(int64_t now) {
  roundStart_ = now;
  arrived_ = messagesArrived_ = newArrived_ = 0;
  firstNew_ = traffic_.newData;
}

// Reduces the rate to a minimum, because the peer sends acks but no data arrives there.
void RateControlTwo::Stall(const AckNews& ack, int64_t now) {
  constexpr int64_t kCrawl = 2048;
  if (!rateBeforeStall_) {
    const int64_t base = measuredRate_ ? measuredRate_ : ack.receiveRate;
    rateBeforeStall_ = std::max(kFirst, base * (lossPerMille() / 10 + 105) / 100);
    traffic_.dropsAllowance = true;
    usualArrived_ = 0;
    StartAnew(now);
    ForgetSecond(now);
  }
  rate_ = kCrawl;
}

void RateControlTwo::Resume(int64_t now) {
  if (rate_ < *rateBeforeStall_) {
    rate_ = *rateBeforeStall_;
    step_ = 1024;
  } else {
    step_ /= 2;
  }
  rateBeforeStall_.reset();
  usualArrived_ = 0;
  StartAnew(now);
  ForgetSecond(now);
}

void RateControlTwo::StartAnew(int64_t now) {
  Mark();
  StartRound(now);
  begin_ = traffic_.sequence;
  traffic_.asksForAck = true;
  traffic_.forgivesLosses = true;
  ResetCounts();
}

int64_t RateControlTwo::TripWithReserve() const {
  return std::min(2 * std::max<int64_t>(shortestTrip(), 150) + 50, shortestTrip() + 300);
}

bool RateControlTwo::IsRoundOver(const AckNews& ack, int64_t length) const {
  if (ack.isOfData ? Ahead(ack.latestArrived, mark_) > 0 : length > latestTrip()) return true;
  return length >= LongestRound();
}

// Evaluates a round that is over. Returns how many bytes per second have arrived in it.
int64_t RateControlTwo::EndRound(const AckNews& ack, int64_t length) {
  const int64_t arrivalRate = arrived_ * 1000 / length;
  usualRate_ = (usualRate_ * 75 + arrivalRate * 25) / 100;
  usualArrived_ = usualArrived_ == 0 ? arrived_ : (usualArrived_ + arrived_) / 2;
  // The rate that the peer reports doesn't include messages.
  peerRate_ = ack.receiveRate + messagesArrived_ * 1000 / length;
  Mark();
  traffic_.asksForAck = true;
  return arrivalRate;
}

// Returns how many bytes can be lost in a round before the rate is reduced.
int64_t RateControlTwo::Tolerated() const {
  const int64_t share = traffic_.sent * lossPerMille() / 1000;
  const int64_t least = lossPerMille() / 10 * 1024;
  return IsGrowing() ? least + share : std::max(least, share);
}

void RateControlTwo::Grow(int64_t arrivalRate, int64_t length, int64_t now) {
  const bool isEnough = traffic_.lost > Tolerated() || rate_ >= Highest();
  // A round in which data ran out doesn't show how much the network can carry.
  if (nothingToSend_ > 0 && !isEnough) return;
  // Add the tolerated loss, so that it doesn't make the network look slower than it is.
  const int64_t carried = arrivalRate + Tolerated() * 1000 / length;
  if (phase_ == Phase::kDouble) {
    if (!isEnough && rate_ <= 2 * std::max(carried, kFirst)) {
      rate_ *= 2;
      return;
    }
    step_ = 1024;
    phase_ = Phase::kSearch;
  } else {
    if (!isEnough && rate_ <= carried * 3 / 2) {
      rate_ += rate_ / 4;
      return;
    }
    rate_ = std::max(arrivalRate, peerRate_);
    step_ = rate_ / 10;
    phase_ = Phase::kIncrease;
    traffic_.dropsAllowance = true;
    secondBytes_ = 0;
    secondStart_ = now;
  }
  traffic_.forgivesLosses = true;
  ResetCounts();
  begin_ = traffic_.sequence;
}

void RateControlTwo::Hold(int64_t length, int64_t now) {
  MeasureSecond(now);
  const bool isTooMuch = IsTooFast(length) || traffic_.lost > Tolerated();
  if (isTooMuch) {
    if (phase_ == Phase::kIncrease) {
      phase_ = Phase::kDecrease;
      step_ /= 2;
      rate_ -= step_;
    }
    rate_ -= step_;
    step_ += 1024;
  } else if (phase_ == Phase::kDecrease) {
    phase_ = Phase::kIncrease;
    step_ /= 2;
    if (nothingToSend_ == 0) rate_ += step_;
  } else if (nothingToSend_ == 0) {
    rate_ += step_;
    step_ += 1024;
  }
  ResetCounts();
}

void RateControlTwo::MeasureSecond(int64_t now) {
  if (nothingToSend_ > 0) return ForgetSecond(now);
  const int64_t span = now - secondStart_;
  if (span < 1000) return;
  measuredRate_ = secondBytes_ * 1000 / span;
  secondBytes_ = 0;
  secondStart_ = now;
}

void RateControlTwo::ForgetSecond(int64_t now) {
  secondStart_ = now;
  secondBytes_ = measuredRate_ = 0;
}

// Returns whether more data is sent or in flight than fits the rate at which it has arrived lately.
bool RateControlTwo::IsTooFast(int64_t roundLength) {
  const int64_t trip = TripWithReserve();
  const int64_t reserve = lossPerMille() / 10;
  const int64_t allowed = 1024 + std::max(peerRate_, kFirst) * (reserve + 100) / 100;
  int64_t burst = allowed * trip / 1000;
  if (burst < usualArrived_) burst = (burst + usualArrived_) / 2;
  burst = std::max(burst, kFirst);

  const int64_t fourTrips = 4 * std::max<int64_t>(shortestTrip(), 150);
  const auto isWayFull = [&](int64_t mostMs) {
    return traffic_.onItsWay > allowed * std::min(fourTrips, mostMs) / 1000;
  };
  if (burst < traffic_.sent || allowed * 300 / 1000 + burst < NewOnItsWay()) return true;
  if (NewOnItsWay() > burst && isWayFull(1000)) return true;
  if (latestTrip() > trip + 300 && isWayFull(1500)) return true;
  if (measuredRate_ == 0) return false;
  measuredRate_ = std::max(measuredRate_, kFirst);
  const int64_t span = roundLength + std::clamp<int64_t>(roundLength / 10, 5, 50);
  const int64_t most = std::max(measuredRate_ * (reserve + 105) / 100, allowed) * span / 1000;
  return std::max<int64_t>(most, 5120) < traffic_.sent;
}

void RateControlTwo::Clamp(int64_t now) {
  rate_ = std::max<int64_t>(rate_, 1024);
  step_ = std::min(step_, rate_ / 10);
  rate_ = std::max<int64_t>(std::min(rate_, Highest()), options_.config.minRate);
  if (rate_ >= kLowest) return;
  rate_ = kLowest;
  if (phase_ == Phase::kDouble) return;
  Log(Version::kTwo, "****Restart Wnd***** %d - %lld\n", static_cast<int>(phase_),
      static_cast<long long>(rate_));
  phase_ = Phase::kDouble;
  step_ = 1024;
  traffic_.dropsAllowance = true;
  usualArrived_ = 0;
  StartAnew(now);
  ForgetSecond(now);
}

void RateControlTwo::OnTick(Time now) {
  usualArrived_ = 0;
  rateBeforeStall_.reset();
  StartAnew(Ms(now));
}

std::optional<size_t> RateControlTwo::Limit() const {
  if (IsGrowing()) return std::nullopt;
  const int64_t span = std::min<int64_t>(latestTrip() + 50, 1000);
  return std::clamp<int64_t>(usualRate_ * 130 / 100 * span / 1000, 51'200, 4'194'304);
}

}  // namespace

std::unique_ptr<RateControl> MakeRateControlTwo(Traffic& traffic, const Options& options,
                                                Time now) {
  return std::make_unique<RateControlTwo>(traffic, options, now);
}

}  // namespace rux
