#include "uidl/rdt/receiver.h"

namespace uidl::rdt {
namespace {

// While more bytes than this are unread, packets that arrive in order aren't acknowledged, so that
// the peer stops sending.
constexpr size_t kMaxUnreadBytes = 4 << 20;
// The maximum number of stored packets that have arrived out of order.
constexpr size_t kMaxOutOfOrder = 4096;
// How long an acknowledgement waits for more packets, so that one message acknowledges them all.
constexpr base::milliseconds kAcknowledgementDelay{50};

}  // namespace

// While more than kMaxUnreadBytes are unread, packets aren't acknowledged, so that the peer stops
// sending. Normal packets are still stored, up to twice the limit. Urgent packets and packets of
// old peers are dropped, because they can't be stored without an acknowledgement.
void Receiver::ReceiveDataPacket(const Message& message, bool hasOldPeer, Time now) {
  const uint64_t number = ToPacketNumber(message.sequence);
  const bool isAnsweredAtOnce = message.type == RDT_MSG_URGENT_DATA || hasOldPeer;
  if (ready_.size() - readOffset_ > (isAnsweredAtOnce ? 1 : 2) * kMaxUnreadBytes) return;
  if (outOfOrder_.size() > kMaxOutOfOrder && number != expected_) return;
  lastData_ = now;
  const uint64_t expected = expected_;
  StorePacket(message);
  if (isAnsweredAtOnce) {
    out_.AddMessage(static_cast<MsgType>(message.type | 0x40), message.sequence);
  } else {
    AcknowledgePacket(number, expected);
  }
}

void Receiver::StorePacket(const Message& message) {
  const uint64_t number = ToPacketNumber(message.sequence);
  if (number < expected_) return;
  if (number > expected_) {
    outOfOrder_.try_emplace(number, message.data.begin(), message.data.end());
    return;
  }
  ready_.append(message.data.begin(), message.data.end());
  ++expected_;
  for (auto next = outOfOrder_.begin(); next != outOfOrder_.end() && next->first == expected_;) {
    ready_ += next->second;
    next = outOfOrder_.erase(next);
    ++expected_;
  }
}

void Receiver::AcknowledgePacket(uint64_t number, uint64_t expectedNumber) {
  if (number < expectedNumber) {
    // The peer has sent this packet again, so an acknowledgement got lost. Send it again now, and
    // once more after a delay.
    SendAcknowledgement();
    pendingAcknowledgements_ = 1;
  } else if (number == expectedNumber) {
    ++pendingAcknowledgements_;
    if (range_ && expected_ > range_->last) range_.reset();
    if (range_) SendRangeAcknowledgement();
    if (pendingAcknowledgements_ > maxPendingAcknowledgements_) SendAcknowledgement();
  } else {
    if (pendingAcknowledgements_ > 0) SendAcknowledgement();
    const bool isNext = range_ && number == range_->last + 1;
    if (isNext) {
      range_->last = number;
      if (++rangePackets_ > maxPendingAcknowledgements_) SendRangeAcknowledgement();
      return;
    }
    if (range_) SendRangeAcknowledgement();
    range_ = {number, number};
    rangePackets_ = 1;
  }
}

void Receiver::SendAcknowledgement() {
  pendingAcknowledgements_ = 0;
  isAcknowledgementWithheld_ = ready_.size() - readOffset_ > kMaxUnreadBytes;
  if (!isAcknowledgementWithheld_) out_.AddMessage(RDT_MSG_DATA_ACK2, LastSequenceBeforeGap());
}

void Receiver::SendRangeAcknowledgement() {
  out_.AddMessage(
      MakeRangeAcknowledgement(out_.peerStreamNumber, LastSequenceBeforeGap(),
                               {ToSequenceNumber(range_->first), ToSequenceNumber(range_->last)}));
  range_.reset();
}

size_t Receiver::Read(std::span<uint8_t> buffer) {
  const size_t length =
      ready_.copy(reinterpret_cast<char*>(buffer.data()), buffer.size(), readOffset_);
  readOffset_ += length;
  if (readOffset_ >= ready_.size() / 2) {
    ready_.erase(0, readOffset_);
    readOffset_ = 0;
  }
  return length;
}

void Receiver::AcknowledgeReceivedPackets() {
  if (expected_ > 0) SendAcknowledgement();
}

void Receiver::SendWithheldAcknowledgement() {
  if (isAcknowledgementWithheld_) SendAcknowledgement();
}

void Receiver::SendDueAcknowledgements(Time now) {
  if (now < nextDueTime()) return;
  if (pendingAcknowledgements_ > 0) SendAcknowledgement();
  if (range_) SendRangeAcknowledgement();
}

Time Receiver::nextDueTime() const {
  return pendingAcknowledgements_ > 0 || range_ ? lastData_ + kAcknowledgementDelay : Time::max();
}

size_t Receiver::unreadBytes() const {
  size_t bytes = ready_.size() - readOffset_;
  for (const auto& [number, data] : outOfOrder_) bytes += data.size();
  return bytes;
}

}  // namespace uidl::rdt
