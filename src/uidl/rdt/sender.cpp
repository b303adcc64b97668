#include "uidl/rdt/sender.h"

#include <algorithm>
#include <cmath>

namespace uidl::rdt {
namespace {

using base::milliseconds;
using std::chrono::microseconds;

// How long written data waits for more data to fill a packet.
constexpr milliseconds kGather{20};

constexpr double kFirstWindow = 16;
constexpr double kLargestWindow = 65000;
// Unless the network is congested, all streams together may always have this many packets in
// flight.
constexpr double kSharedWindow = 80;
// The weight of the latest packet in the average loss rate.
constexpr double kLossWeight = 1.0 / 128;

}  // namespace

Sender::Sender(Outbox& out, size_t packetData, Time now)
    : out_(out),
      packetData_(packetData),
      window_(kFirstWindow),
      fullWindow_(kFirstWindow),
      windowStart_(now) {
  ++count_;
}

void Sender::Write(std::string_view bytes, Time now) {
  if (written_.empty()) lastWrite_ = now;
  written_ += bytes;
  Pack(packetData_, now);
}

void Sender::WriteUrgent(std::string_view bytes, Time now) {
  Pack(1, now);
  Queue(RDT_MSG_URGENT_DATA, bytes);
  Send(firstNumber_ + outgoing_.size() - 1, now);
}

// Packs the written data into packets, as long as at least this many bytes are left, and sends
// them.
void Sender::Pack(size_t least, Time now) {
  size_t at = 0;
  for (; written_.size() - at >= least && at < written_.size();) {
    const auto data = std::string_view(written_).substr(at, packetData_);
    Queue(RDT_MSG_DATA, data);
    at += data.size();
  }
  written_.erase(0, at);
  SendNew(now);
}

void Sender::Queue(MsgType type, std::string_view data) {
  const Sequence sequence = ToSequence(firstNumber_ + outgoing_.size());
  outgoing_.push_back(
      {std::make_shared<const std::string>(Make(type, out_.peerNumber, sequence, data)),
       data.size()});
  unsentBytes_ += data.size();
}

void Sender::OnAcknowledged(uint64_t first, uint64_t last, bool showsLoss, Time now) {
  // Packets may overtake each other by this much without being counted as lost.
  constexpr milliseconds kDisorder{2};
  if (last < firstNumber_ || outgoing_.empty()) return;
  const uint64_t end = firstNumber_ + outgoing_.size();
  first = std::clamp(first, firstNumber_, end);
  last = std::min(last, end - 1);
  const bool mayGrow = isBeginning_ && onTheirWay_ >= window_;
  const size_t before = onTheirWay_;
  // An acknowledgement that arrives sooner than this after a retransmission is for an earlier copy
  // of the packet. After a timeout, every acknowledgement counts for the latest copy.
  const Duration soon = quietTries_ > 0 ? Duration::zero() : roundTrip_ / 2;
  Time sent;
  for (uint64_t number = first; number <= last; ++number) {
    Outgoing& one = outgoing_[number - firstNumber_];
    if (one.hasArrived || one.sent == Time()) continue;
    if (number == last && !one.isOutOfTurn) MeasureRoundTrip(now - one.sent);
    const bool isEarlierCopy = one.isOutOfTurn && now - one.sent < soon;
    if (!isEarlierCopy) sent = std::max(sent, one.sent);
    hasDisorder_ |= isEarlierCopy;
    one.hasArrived = true;
    lossRate_ -= lossRate_ * kLossWeight;
    one.packet.reset();
    --onTheirWay_;
    unsentBytes_ -= one.size;
    quietSince_ = now;
    quietTries_ = 0;
  }
  if (mayGrow) window_ = std::min(window_ + (before - onTheirWay_), kLargestWindow);
  SendLost(showsLoss && !hasDisorder_ ? first : firstNumber_, sent - roundTrip_ / 4 - kDisorder,
           now);
  while (!outgoing_.empty() && outgoing_.front().hasArrived) {
    outgoing_.pop_front();
    ++firstNumber_;
  }
  SendNew(now);
}

// Updates the average round trip and its variance in the same way as TCP.
void Sender::MeasureRoundTrip(Duration time) {
  const auto measured = std::chrono::duration_cast<microseconds>(time);
  shortestRoundTrip_ = std::min(shortestRoundTrip_, measured);
  if (roundTrip_ == microseconds(0)) {
    roundTrip_ = measured;
    variance_ = measured / 2;
  } else {
    variance_ = (3 * variance_ + std::chrono::abs(roundTrip_ - measured)) / 4;
    roundTrip_ = (7 * roundTrip_ + measured) / 8;
  }
}

microseconds Sender::Patience(int tries) const {
  constexpr microseconds kLeastMargin{50000};
  constexpr microseconds kUnmeasured{500000};
  constexpr microseconds kLongest{1000000};
  constexpr int kMostDoubled = 5;
  const bool isMeasured = roundTrip_ != microseconds(0);
  const auto patience =
      isMeasured ? roundTrip_ + std::max(4 * variance_, kLeastMargin) : kUnmeasured;
  const auto doubled = patience * (1 << std::min(tries, kMostDoubled));
  return std::min(doubled, std::max(patience, kLongest));
}

void Sender::Send(uint64_t number, Time now) {
  Outgoing& outgoing = outgoing_[number - firstNumber_];
  if (number != nextNumber_) {
    outgoing.isOutOfTurn = true;
    outOfTurn_.push_back({number, now});
  }
  if (outgoing.sent == Time() && ++onTheirWay_ == 1) quietSince_ = now;
  outgoing.sent = now;
  outgoing.window = window_;
  out_.Add(outgoing.packet);
}

// Sends packets for the first time, as many as the congestion window allows.
void Sender::SendNew(Time now) {
  UpdateWindow(now, false);
  nextNumber_ = std::max(nextNumber_, firstNumber_);
  for (; nextNumber_ < firstNumber_ + outgoing_.size() && onTheirWay_ < window_; ++nextNumber_) {
    if (outgoing_[nextNumber_ - firstNumber_].sent == Time()) Send(nextNumber_, now);
  }
}

// Retransmits the unacknowledged packets whose number is below `beforeNumber` or that were sent
// before `sentBefore`. They are lost, because packets that were sent after them have arrived.
void Sender::SendLost(uint64_t before, Time sentBefore, Time now) {
  const auto sendAgain = [&](uint64_t number) {
    lossRate_ += (1 - lossRate_) * kLossWeight;
    isBeginning_ &= !IsCrowded();
    fullWindow_ = outgoing_[number - firstNumber_].window;
    windowStart_ = now;
    UpdateWindow(now, true);
    Send(number, now);
  };
  lossSeenUpTo_ = std::max(lossSeenUpTo_, firstNumber_);
  for (; lossSeenUpTo_ < nextNumber_; ++lossSeenUpTo_) {
    const Outgoing& one = outgoing_[lossSeenUpTo_ - firstNumber_];
    if (one.hasArrived || one.isOutOfTurn) continue;
    if (lossSeenUpTo_ >= before && one.sent >= sentBefore) break;
    sendAgain(lossSeenUpTo_);
  }
  while (!outOfTurn_.empty() && outOfTurn_.front().time < sentBefore) {
    const auto [number, time] = outOfTurn_.front();
    outOfTurn_.pop_front();
    if (number < firstNumber_) continue;
    const Outgoing& one = outgoing_[number - firstNumber_];
    if (!one.hasArrived && one.sent == time) sendAgain(number);
  }
}

// If no acknowledgement arrives in time, only the first packet is retransmitted. Its
// acknowledgement then shows which other packets are lost.
void Sender::Work(Time now) {
  if (onTheirWay_ > 0 && now >= quietSince_ + Patience(quietTries_)) {
    Send(firstNumber_, now);
    quietSince_ = now;
    ++quietTries_;
  }
  if (!written_.empty() && now >= lastWrite_ + kGather) Pack(1, now);
}

Time Sender::due() const {
  const Time late = onTheirWay_ > 0 ? quietSince_ + Patience(quietTries_) : Time::max();
  return written_.empty() ? late : std::min<Time>(late, lastWrite_ + kGather);
}

// Returns whether more packets are in flight than the network can carry. A few lost packets don't
// show that, because some networks always lose packets.
bool Sender::IsCrowded() const {
  constexpr milliseconds kQueue{50};
  constexpr double kMostLost = 0.2;
  return roundTrip_ > 2 * shortestRoundTrip_ + kQueue || lossRate_ > kMostLost;
}

// Calculates the size of the congestion window. At first, the window grows with each acknowledged
// packet (in OnAcknowledged), until packets get lost because of congestion. From then on, each loss
// shrinks the window by a fifth. After that it grows along a cubic curve, back to its old size and
// then beyond.
void Sender::UpdateWindow(Time now, bool isNew) {
  constexpr double kGrowth = 0.4;
  constexpr milliseconds kPeriod{10};
  if (isBeginning_) return;
  if (!isNew && now - windowUpdated_ < kPeriod) return;
  windowUpdated_ = now;
  const double elapsed = std::chrono::duration<double>(now - windowStart_).count();
  const double curve = kGrowth * std::pow(elapsed - std::cbrt(fullWindow_ / 2), 3);
  const double least = IsCrowded() ? 1.0 : std::max(1.0, kSharedWindow / count_);
  window_ = std::clamp(fullWindow_ + curve, least, kLargestWindow);
}

}  // namespace uidl::rdt
