#include "uidl/rdt/sender.h"

#include <algorithm>
#include <cmath>

namespace uidl::rdt {
namespace {

using base::milliseconds;
using std::chrono::microseconds;

// Written data that doesn't fill a packet is sent after this time.
constexpr milliseconds kPackDelay{20};

constexpr double kFirstWindow = 16;
constexpr double kLargestWindow = 65000;
// If the network isn't congested, the congestion windows of all streams in this process together
// allow at least this many packets in flight.
constexpr double kMinTotalWindow = 80;
// The weight of the latest packet in the average loss rate.
constexpr double kLossWeight = 1.0 / 128;

}  // namespace

Sender::Sender(Outbox& out, size_t packetDataSize, Time now)
    : out_(out),
      packetDataSize_(packetDataSize),
      window_(kFirstWindow),
      windowBeforeLoss_(kFirstWindow),
      lossTime_(now) {
  ++senderCount_;
}

void Sender::Write(std::string_view bytes, Time now) {
  if (unpackedData_.empty()) lastWrite_ = now;
  unpackedData_ += bytes;
  MakePacketsFromWrittenData(packetDataSize_, now);
}

void Sender::WriteUrgent(std::string_view bytes, Time now) {
  MakePacketsFromWrittenData(1, now);
  QueuePacket(RDT_MSG_URGENT_DATA, bytes);
  SendPacket(firstNumber_ + outgoing_.size() - 1, now);
}

// Divides the written data into packets and sends them. Stops when fewer than minBytes are left.
void Sender::MakePacketsFromWrittenData(size_t minBytes, Time now) {
  size_t at = 0;
  for (; unpackedData_.size() - at >= minBytes && at < unpackedData_.size();) {
    const auto data = std::string_view(unpackedData_).substr(at, packetDataSize_);
    QueuePacket(RDT_MSG_DATA, data);
    at += data.size();
  }
  unpackedData_.erase(0, at);
  SendNewPackets(now);
}

void Sender::QueuePacket(MsgType type, std::string_view data) {
  const Sequence sequence = ToSequenceNumber(firstNumber_ + outgoing_.size());
  outgoing_.push_back({std::make_shared<const std::string>(
                           MakeMessage(type, out_.peerStreamNumber, sequence, data)),
                       data.size()});
  unacknowledgedBytes_ += data.size();
}

void Sender::MarkPacketsAsAcknowledged(uint64_t first, uint64_t last, bool areEarlierPacketsLost,
                                       Time now) {
  // A missing packet counts as lost when a later packet has arrived. But if both packets were sent
  // shortly after each other, the later one may only have overtaken the missing one. So the time
  // between them must be longer than this margin plus a quarter of the round trip.
  constexpr milliseconds kReorderingMargin{2};
  if (last < firstNumber_ || outgoing_.empty()) return;
  const uint64_t end = firstNumber_ + outgoing_.size();
  first = std::clamp(first, firstNumber_, end);
  last = std::min(last, end - 1);
  const bool mayGrow = isInSlowStart_ && inFlight_ >= window_;
  const size_t before = inFlight_;
  // An acknowledgement that arrives sooner than this after a retransmission is for an earlier copy
  // of the packet. After a retransmission timeout, this isn't checked.
  const Duration soon = timeoutCount_ > 0 ? Duration::zero() : roundTrip_ / 2;
  Time sent;
  for (uint64_t number = first; number <= last; ++number) {
    OutgoingPacket& one = outgoing_[number - firstNumber_];
    if (one.hasArrived || one.sentAt == Time()) continue;
    if (number == last && !one.isSentOutOfOrder) UpdateAverageRoundTrip(now - one.sentAt);
    const bool isEarlierCopy = one.isSentOutOfOrder && now - one.sentAt < soon;
    if (!isEarlierCopy) sent = std::max(sent, one.sentAt);
    hasReordering_ |= isEarlierCopy;
    one.hasArrived = true;
    lossRate_ -= lossRate_ * kLossWeight;
    one.packet.reset();
    --inFlight_;
    unacknowledgedBytes_ -= one.size;
    timeoutStart_ = now;
    timeoutCount_ = 0;
  }
  if (mayGrow) window_ = std::min(window_ + (before - inFlight_), kLargestWindow);
  ResendLostPackets(areEarlierPacketsLost && !hasReordering_ ? first : firstNumber_,
                    sent - roundTrip_ / 4 - kReorderingMargin, now);
  while (!outgoing_.empty() && outgoing_.front().hasArrived) {
    outgoing_.pop_front();
    ++firstNumber_;
  }
  SendNewPackets(now);
}

// Updates the average round trip and its variance in the same way as TCP.
void Sender::UpdateAverageRoundTrip(Duration roundTrip) {
  const auto measured = std::chrono::duration_cast<microseconds>(roundTrip);
  shortestRoundTrip_ = std::min(shortestRoundTrip_, measured);
  if (roundTrip_ == microseconds(0)) {
    roundTrip_ = measured;
    variance_ = measured / 2;
  } else {
    variance_ = (3 * variance_ + std::chrono::abs(roundTrip_ - measured)) / 4;
    roundTrip_ = (7 * roundTrip_ + measured) / 8;
  }
}

microseconds Sender::RetransmissionTimeout(int tries) const {
  constexpr microseconds kLeastMargin{50000};
  constexpr microseconds kUnmeasured{500000};
  constexpr microseconds kLongest{1000000};
  constexpr int kMostDoubled = 5;
  const bool isMeasured = roundTrip_ != microseconds(0);
  const auto timeout =
      isMeasured ? roundTrip_ + std::max(4 * variance_, kLeastMargin) : kUnmeasured;
  const auto doubled = timeout * (1 << std::min(tries, kMostDoubled));
  return std::min(doubled, std::max(timeout, kLongest));
}

void Sender::SendPacket(uint64_t packetNumber, Time now) {
  OutgoingPacket& outgoing = outgoing_[packetNumber - firstNumber_];
  if (packetNumber != nextNumber_) {
    outgoing.isSentOutOfOrder = true;
    sentOutOfOrder_.push_back({packetNumber, now});
  }
  if (outgoing.sentAt == Time() && ++inFlight_ == 1) timeoutStart_ = now;
  outgoing.sentAt = now;
  outgoing.window = window_;
  out_.AddPacket(outgoing.packet);
}

// Sends packets for the first time, as many as the congestion window allows.
void Sender::SendNewPackets(Time now) {
  UpdateCongestionWindow(now, false);
  nextNumber_ = std::max(nextNumber_, firstNumber_);
  for (; nextNumber_ < firstNumber_ + outgoing_.size() && inFlight_ < window_; ++nextNumber_) {
    if (outgoing_[nextNumber_ - firstNumber_].sentAt == Time()) SendPacket(nextNumber_, now);
  }
}

// Retransmits the unacknowledged packets whose number is below numberLimit or that were sent before
// sendTimeLimit. They are lost, because packets that were sent later have already arrived.
void Sender::ResendLostPackets(uint64_t numberLimit, Time sendTimeLimit, Time now) {
  const auto sendAgain = [&](uint64_t number) {
    lossRate_ += (1 - lossRate_) * kLossWeight;
    isInSlowStart_ &= !IsCongested();
    windowBeforeLoss_ = outgoing_[number - firstNumber_].window;
    lossTime_ = now;
    UpdateCongestionWindow(now, true);
    SendPacket(number, now);
  };
  lossCheckedUpTo_ = std::max(lossCheckedUpTo_, firstNumber_);
  for (; lossCheckedUpTo_ < nextNumber_; ++lossCheckedUpTo_) {
    const OutgoingPacket& one = outgoing_[lossCheckedUpTo_ - firstNumber_];
    if (one.hasArrived || one.isSentOutOfOrder) continue;
    if (lossCheckedUpTo_ >= numberLimit && one.sentAt >= sendTimeLimit) break;
    sendAgain(lossCheckedUpTo_);
  }
  while (!sentOutOfOrder_.empty() && sentOutOfOrder_.front().time < sendTimeLimit) {
    const auto [number, time] = sentOutOfOrder_.front();
    sentOutOfOrder_.pop_front();
    if (number < firstNumber_) continue;
    const OutgoingPacket& one = outgoing_[number - firstNumber_];
    if (!one.hasArrived && one.sentAt == time) sendAgain(number);
  }
}

// If no acknowledgement arrives in time, only the first unacknowledged packet is retransmitted. The
// peer's acknowledgement then shows which other packets are lost.
void Sender::SendDuePackets(Time now) {
  if (inFlight_ > 0 && now >= timeoutStart_ + RetransmissionTimeout(timeoutCount_)) {
    SendPacket(firstNumber_, now);
    timeoutStart_ = now;
    ++timeoutCount_;
  }
  if (!unpackedData_.empty() && now >= lastWrite_ + kPackDelay) MakePacketsFromWrittenData(1, now);
}

Time Sender::nextDueTime() const {
  const Time late =
      inFlight_ > 0 ? timeoutStart_ + RetransmissionTimeout(timeoutCount_) : Time::max();
  return unpackedData_.empty() ? late : std::min<Time>(late, lastWrite_ + kPackDelay);
}

// Returns whether more packets are in flight than the network can carry. A few lost packets don't
// prove this, because some networks always lose packets.
bool Sender::IsCongested() const {
  constexpr milliseconds kQueue{50};
  constexpr double kMostLost = 0.2;
  return roundTrip_ > 2 * shortestRoundTrip_ + kQueue || lossRate_ > kMostLost;
}

// Calculates the size of the congestion window after the slow start. Each loss shrinks the window
// by a fifth. Afterwards, the window grows along a cubic curve, first back to its old size and then
// further.
void Sender::UpdateCongestionWindow(Time now, bool mustUpdateNow) {
  constexpr double kGrowth = 0.4;
  constexpr milliseconds kPeriod{10};
  if (isInSlowStart_) return;
  if (!mustUpdateNow && now - windowUpdated_ < kPeriod) return;
  windowUpdated_ = now;
  const double elapsed = std::chrono::duration<double>(now - lossTime_).count();
  const double curve = kGrowth * std::pow(elapsed - std::cbrt(windowBeforeLoss_ / 2), 3);
  const double least = IsCongested() ? 1.0 : std::max(1.0, kMinTotalWindow / senderCount_);
  window_ = std::clamp(windowBeforeLoss_ + curve, least, kLargestWindow);
}

}  // namespace uidl::rdt
