#include "uidl/rdt/receiver.h"

namespace uidl::rdt {
namespace {

// While more bytes than this are unread, nothing is acknowledged.
constexpr size_t kMostUnread = 4 << 20;
// How many packets are kept that have arrived before an earlier packet.
constexpr size_t kMostEarly = 4096;
// How long an acknowledgement may wait for more packets.
constexpr base::milliseconds kPause{50};

}  // namespace

// When kMaxUnreadBytes are unread, acknowledgements are withheld, so that the peer stops sending.
// Packets that it has already sent are still accepted, up to twice that size. Old peers and urgent
// packets need an acknowledgement at once, so their packets are refused instead.
void Receiver::OnData(const Message& message, bool hasOldPeer, Time now) {
  const uint64_t number = ToNumber(message.sequence);
  const bool isAnsweredAtOnce = message.type == RDT_MSG_URGENT_DATA || hasOldPeer;
  if (ready_.size() - readAt_ > (isAnsweredAtOnce ? 1 : 2) * kMostUnread) return;
  if (early_.size() > kMostEarly && number != expected_) return;
  lastData_ = now;
  const uint64_t expected = expected_;
  Store(message);
  if (isAnsweredAtOnce) {
    out_.Add(static_cast<MsgType>(message.type | 0x40), message.sequence);
  } else {
    Acknowledge(number, expected);
  }
}

void Receiver::Store(const Message& message) {
  const uint64_t number = ToNumber(message.sequence);
  if (number < expected_) return;
  if (number > expected_) {
    early_.try_emplace(number, message.data.begin(), message.data.end());
    return;
  }
  ready_.append(message.data.begin(), message.data.end());
  ++expected_;
  for (auto next = early_.begin(); next != early_.end() && next->first == expected_;) {
    ready_ += next->second;
    next = early_.erase(next);
    ++expected_;
  }
}

void Receiver::Acknowledge(uint64_t number, uint64_t expected) {
  if (number < expected) {
    SendAcknowledgement();
    owedAcknowledgements_ = 1;  // repeat it after a pause, in case this one gets lost, too
  } else if (number == expected) {
    ++owedAcknowledgements_;
    if (range_ && expected_ > range_->last) range_.reset();
    if (range_) SendRange();
    if (owedAcknowledgements_ > heldAcknowledgements_) SendAcknowledgement();
  } else {
    if (owedAcknowledgements_ > 0) SendAcknowledgement();
    const bool isNext = range_ && number == range_->last + 1;
    if (isNext) {
      range_->last = number;
      if (++rangeCount_ > heldAcknowledgements_) SendRange();
      return;
    }
    if (range_) SendRange();
    range_ = {number, number};
    rangeCount_ = 1;
  }
}

void Receiver::SendAcknowledgement() {
  owedAcknowledgements_ = 0;
  waitsForReader_ = ready_.size() - readAt_ > kMostUnread;
  if (!waitsForReader_) out_.Add(RDT_MSG_DATA_ACK2, LastInOrder());
}

void Receiver::SendRange() {
  out_.Add(MakeRange(out_.peerNumber, LastInOrder(),
                     {ToSequence(range_->first), ToSequence(range_->last)}));
  range_.reset();
}

size_t Receiver::Read(std::span<uint8_t> room) {
  const size_t length = ready_.copy(reinterpret_cast<char*>(room.data()), room.size(), readAt_);
  readAt_ += length;
  if (readAt_ >= ready_.size() / 2) {
    ready_.erase(0, readAt_);
    readAt_ = 0;
  }
  return length;
}

void Receiver::Confirm() {
  if (expected_ > 0) SendAcknowledgement();
}

void Receiver::LetGoOn() {
  if (waitsForReader_) SendAcknowledgement();
}

void Receiver::Work(Time now) {
  if (now < due()) return;
  if (owedAcknowledgements_ > 0) SendAcknowledgement();
  if (range_) SendRange();
}

Time Receiver::due() const {
  return owedAcknowledgements_ > 0 || range_ ? lastData_ + kPause : Time::max();
}

size_t Receiver::unread() const {
  size_t bytes = ready_.size() - readAt_;
  for (const auto& [number, data] : early_) bytes += data.size();
  return bytes;
}

}  // namespace uidl::rdt
