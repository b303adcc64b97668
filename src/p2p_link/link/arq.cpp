#include "p2p_link/link/arq.h"

#include <algorithm>
#include <cmath>

#include "base/bytes.h"

namespace p2p_link {
namespace {

using base::Clock;
using base::milliseconds;
using base::ReadLittleEndian32;

enum SegmentKind : uint8_t {
  kData = 81,
  kAcknowledgement = 82,
  kWindowRequest = 83,
  kWindowReport = 84
};

constexpr size_t kMaxDatagramSize = Arq::kHeaderSize + Arq::kFragmentSize;
constexpr size_t kMaxReceivedMessage = 1024 * 1024;
// Wait this long before sending acknowledgements, so that one datagram can contain many of them.
constexpr milliseconds kAcknowledgeDelay{10};
constexpr milliseconds kMinTimeout{30};
constexpr milliseconds kMaxTimeout{3000};
constexpr milliseconds kWindowRequestInterval{500};

size_t CountFragments(size_t size) {
  return std::max<size_t>(1, (size + Arq::kFragmentSize - 1) / Arq::kFragmentSize);
}

}  // namespace

uint32_t Arq::ToTimestamp(Time time) const {
  const auto ms = std::chrono::duration_cast<milliseconds>(time.time_since_epoch()).count();
  return clockStart_ + static_cast<uint32_t>(ms);
}

void Arq::Send(std::span<const uint8_t> message) {
  const size_t count = CountFragments(message.size());
  for (size_t i = 0; i < count; ++i) {
    const auto data = message.subspan(i * kFragmentSize);
    const auto fragment = data.first(std::min(data.size(), kFragmentSize));
    queue_.push_back({.data = {fragment.begin(), fragment.end()},
                      .followingCount = static_cast<uint8_t>(count - 1 - i)});
  }
}

bool Arq::IsFirstDatagram(std::span<const uint8_t> datagram) {
  const uint32_t number = ReadLittleEndian32(&datagram[12]);
  const uint32_t arrived = ReadLittleEndian32(&datagram[16]);
  return datagram[4] == kData && number == 0 && arrived == 0;
}

void Arq::ReceiveDatagram(std::span<const uint8_t> datagram, Clock::time_point now) {
  while (datagram.size() >= kHeaderSize && ReadLittleEndian32(datagram.data()) == conversation_) {
    const uint8_t* header = datagram.data();
    const uint32_t timestamp = ReadLittleEndian32(header + 8);
    const uint32_t number = ReadLittleEndian32(header + 12);
    const uint32_t length = ReadLittleEndian32(header + 20);
    if (length > datagram.size() - kHeaderSize) break;

    peerWindow_ = header[6] | header[7] << 8;
    const uint32_t arrived = ReadLittleEndian32(header + 16) - firstInFlight_;
    // The peer reports that it has received the first "arrived" fragments of inFlight_. Ignore this
    // until the peer's address is validated, because a peer with a forged address could guess the
    // number.
    for (uint32_t i = 0; isPeerValidated_ && arrived <= inFlight_.size() && i < arrived; ++i) {
      MarkFragmentAcknowledged(firstInFlight_ + i, now);
    }
    switch (header[4]) {
      case kData:
        // Ignore new data if the peer has sent much more than the window allows.
        if (undeliveredFragments_ >= 2 * kReceiveWindow) break;
        if (acknowledgements_.empty()) acknowledgeAt_ = now + kAcknowledgeDelay;
        StoreFragment(number, header[5], datagram.subspan(kHeaderSize, length));
        if (static_cast<int32_t>(number - nextExpected_) < static_cast<int32_t>(kReceiveWindow)) {
          acknowledgements_.push_back({timestamp, number});
        }
        break;
      case kAcknowledgement:
        // The first acknowledgement only validates the peer's address. Don't measure its round
        // trip, because that would make the retransmission timeout much longer. A lost answer to
        // the connection request would then be sent again too late.
        if (isPeerValidated_) MeasureRoundTrip({timestamp, number}, now);
        isPeerValidated_ |= number < inFlight_.size() &&
                            ToTimestamp(now) - timestamp <= ToTimestamp(now) - firstTimestamp_;
        if (isPeerValidated_) MarkFragmentAcknowledged(number, now);
        break;
      case kWindowRequest:
        mustReportWindow_ = true;
        break;
    }
    datagram = datagram.subspan(kHeaderSize + length);
    while (!inFlight_.empty() && inFlight_.front().isAcknowledged) {
      inFlight_.pop_front();
      ++firstInFlight_;
    }
  }
}

void Arq::MarkFragmentAcknowledged(uint32_t number, Clock::time_point now) {
  const uint32_t index = number - firstInFlight_;
  if (index >= inFlight_.size() || inFlight_[index].isAcknowledged) return;
  inFlight_[index].isAcknowledged = true;
  lastAcknowledgement_ = now;
  congestionWindow_.OnFragmentAcknowledged();
}

void Arq::StoreFragment(uint32_t number, uint8_t followingFragmentCount,
                        std::span<const uint8_t> data) {
  // Ignore fragments that were received before, and fragments beyond the window.
  if (number - nextExpected_ >= kReceiveWindow) return;
  receivedFragments_.try_emplace(
      number, ReceivedFragment{{data.begin(), data.end()}, followingFragmentCount});
  while (const auto arrived = receivedFragments_.extract(nextExpected_)) {
    ++nextExpected_;
    const ReceivedFragment& next = arrived.mapped();
    if (partialMessage_.size() + next.data.size() <= kMaxReceivedMessage) {
      partialMessage_.insert(partialMessage_.end(), next.data.begin(), next.data.end());
    }
    if (next.followingCount != 0) continue;
    undeliveredFragments_ += CountFragments(partialMessage_.size());
    completeMessages_.push_back(std::move(partialMessage_));
    partialMessage_.clear();
  }
}

std::optional<std::vector<uint8_t>> Arq::TakeNextMessage() {
  if (completeMessages_.empty()) return std::nullopt;
  std::optional message = std::move(completeMessages_.front());
  completeMessages_.pop_front();
  // If the window was 0, the peer waits for a window report before it sends more.
  mustReportWindow_ |= freeReceiveWindow() == 0;
  undeliveredFragments_ -= CountFragments(message->size());
  return message;
}

bool Arq::Transmission::WasSentAfter(const Transmission& other) const {
  const auto later = static_cast<int32_t>(timestamp - other.timestamp);
  return later > 0 || (later == 0 && static_cast<int32_t>(number - other.number) > 0);
}

void Arq::MeasureRoundTrip(const Transmission& acknowledged, Clock::time_point now) {
  const uint32_t ms = ToTimestamp(now) - acknowledged.timestamp;
  if (ms > 60'000) return;  // the peer has sent a wrong timestamp
  shortestRoundTrip_ = std::min(shortestRoundTrip_, ms);
  if (roundTrip_ == 0) {
    roundTrip_ = std::max(1u, ms);
    deviation_ = ms / 2.0;
  } else {
    deviation_ += (std::abs(ms - roundTrip_) - deviation_) / 16;
    roundTrip_ += (ms - roundTrip_) / 8;
  }
  timeoutMargin_ = milliseconds(std::lround(std::max(10.0, 4 * deviation_)));
  if (newestAcknowledged_ && !acknowledged.WasSentAfter(*newestAcknowledged_)) return;
  newestAcknowledged_ = acknowledged;
  newestRoundTrip_ = milliseconds(ms);
}

milliseconds Arq::RetransmitTimeout() const {
  return std::max(newestRoundTrip_, milliseconds(std::lround(roundTrip_))) + timeoutMargin_;
}

// If the peer has already acknowledged a later transmission, the fragment counts as lost after the
// current timeout. Otherwise, it may just be delayed, so every new acknowledgement restarts its
// timeout.
Clock::time_point Arq::GetLossDeadline(const Fragment& fragment, uint32_t sequenceNumber) const {
  const bool isOvertaken =
      newestAcknowledged_ &&
      newestAcknowledged_->WasSentAfter({ToTimestamp(fragment.sentAt), sequenceNumber});
  if (isOvertaken) return fragment.sentAt + RetransmitTimeout();
  return std::max(fragment.sentAt, lastAcknowledgement_) + fragment.timeout;
}

Clock::time_point Arq::SendDueDatagrams(Clock::time_point now) {
  const uint32_t time = ToTimestamp(now);
  Time next = Time::max();

  // Until the peer's address is validated, this side may send only a few times as many bytes as it
  // has received. So don't acknowledge anything yet: the peer then sends its data again, which
  // allows this side to send more.
  if (isPeerValidated_ && acknowledgeAt_ <= now) AppendAcknowledgements();
  if (isPeerValidated_ && !acknowledgements_.empty()) next = acknowledgeAt_;
  if (mustReportWindow_) AppendSegment(kWindowReport, 0, time, 0);
  mustReportWindow_ = false;

  next = std::min(next, SendFragments(now));
  if (!queue_.empty() && peerWindow_ == 0) {
    if (nextWindowRequest_ <= now) {
      AppendSegment(kWindowRequest, 0, time, 0);
      nextWindowRequest_ = now + kWindowRequestInterval;
    }
    next = std::min(next, nextWindowRequest_);
  }
  FlushDatagram();
  return next;
}

Clock::time_point Arq::SendFragments(Clock::time_point now) {
  constexpr double kMuchLonger = 50;
  congestionWindow_.LowerFragmentLimitAfterLosses(now, RetransmitTimeout(),
                                                  roundTrip_ > shortestRoundTrip_ + kMuchLonger);
  Time next = Time::max();
  size_t inFlightCount = 0;
  std::vector<size_t> lost;
  for (size_t i = 0; i < inFlight_.size(); ++i) {
    if (inFlight_[i].isAcknowledged) continue;
    const Time loss = GetLossDeadline(inFlight_[i], firstInFlight_ + i);
    if (loss <= now) {
      lost.push_back(i);
    } else {
      ++inFlightCount;
      next = std::min(next, loss);
    }
  }
  const auto send = [&](size_t index) {
    SendFragment(index, now);
    next = std::min(next, now + inFlight_[index].timeout);
    ++inFlightCount;
  };
  for (const size_t index : lost) {
    if (inFlightCount >= congestionWindow_.maxFragmentsInFlight()) break;
    congestionWindow_.OnFragmentLost(inFlight_[index].sentAt);
    send(index);
  }
  const size_t window = std::min<size_t>(maxInFlight_, peerWindow_);
  while (!queue_.empty() && inFlightCount < congestionWindow_.maxFragmentsInFlight() &&
         inFlight_.size() < window) {
    inFlight_.push_back(std::move(queue_.front()));
    queue_.pop_front();
    send(inFlight_.size() - 1);
  }
  congestionWindow_.SetFragmentLimitReached(inFlightCount >=
                                            congestionWindow_.maxFragmentsInFlight());
  return next;
}

void Arq::SendFragment(size_t indexInFlight, Clock::time_point now) {
  Fragment& fragment = inFlight_[indexInFlight];
  const bool isFirst = fragment.timeout.count() == 0;
  if (isFirst && firstInFlight_ + indexInFlight == 0) firstTimestamp_ = ToTimestamp(now);
  fragment.timeout = std::clamp(isFirst ? RetransmitTimeout() : fragment.timeout * 3 / 2,
                                kMinTimeout, kMaxTimeout);
  fragment.sentAt = now;
  congestionWindow_.OnFragmentSent(now);
  AppendSegment(kData, fragment.followingCount, ToTimestamp(now), firstInFlight_ + indexInFlight,
                fragment.data);
}

void Arq::SendAcknowledgements() {
  AppendAcknowledgements();
  FlushDatagram();
}

void Arq::AppendAcknowledgements() {
  for (const Transmission& each : acknowledgements_) {
    AppendSegment(kAcknowledgement, 0, each.timestamp, each.number);
  }
  acknowledgements_.clear();
}

void Arq::AppendSegment(uint8_t kind, uint8_t followingFragmentCount, uint32_t timestamp,
                        uint32_t number, std::span<const uint8_t> data) {
  if (pendingDatagram_.size() + kHeaderSize + data.size() > kMaxDatagramSize) FlushDatagram();
  base::AppendLittleEndian32(pendingDatagram_, conversation_);
  pendingDatagram_ += static_cast<char>(kind);
  pendingDatagram_ += static_cast<char>(followingFragmentCount);
  pendingDatagram_ += static_cast<char>(freeReceiveWindow() & 0xFF);
  pendingDatagram_ += static_cast<char>(freeReceiveWindow() >> 8);
  base::AppendLittleEndian32(pendingDatagram_, timestamp);
  base::AppendLittleEndian32(pendingDatagram_, number);
  base::AppendLittleEndian32(pendingDatagram_, nextExpected_);
  base::AppendLittleEndian32(pendingDatagram_, static_cast<uint32_t>(data.size()));
  pendingDatagram_.append(data.begin(), data.end());
}

void Arq::FlushDatagram() {
  if (!pendingDatagram_.empty()) output_(pendingDatagram_);
  pendingDatagram_.clear();
}

}  // namespace p2p_link
