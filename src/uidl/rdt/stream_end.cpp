#include "uidl/rdt/stream_end.h"

#include <algorithm>

#include "rdt.h"
#include "uidl/kit.h"

namespace uidl::rdt {
namespace {

using std::chrono::seconds;

constexpr milliseconds kOpeningHeartbeat{100};
constexpr seconds kHeartbeat{1};
// How long the peer's end of an earlier stream may continue to send messages.
constexpr seconds kFarewell{3};
// After this many heartbeats without a message from the peer, a stream that is closing ends.
constexpr int kClosingSilence = 5;
// How often RDT_MSG_FIN is repeated if the peer is alive but doesn't answer it. This takes about
// half a minute.
constexpr int kMostClosingTries = 30;

uint8_t NewNumber() {
  static std::atomic<uint32_t> count = 0;
  return count++ % 254 + 1;
}

// Returns how many streams later than `other` the stream `number` was opened. Negative if it was
// earlier.
int Ahead(uint8_t number, uint8_t other) {
  return static_cast<int8_t>(number - other);
}

}  // namespace

StreamEnd::StreamEnd(const Options& options, Time now)
    : options_(options),
      number_(NewNumber()),
      start_(now),
      sender_(out_, options.packetData, now),
      stalePeerNumber_(options.stalePeerNumber) {}

int StreamEnd::WriteError() const {
  if (reason_ != 0) return reason_;
  return isOpen_ && !isClosing_ ? 0 : RDT_ER_CLOSED;
}

size_t StreamEnd::Read(std::span<uint8_t> room) {
  const size_t length = receiver_.Read(room);
  if (reason_ == 0) receiver_.LetGoOn();
  return length;
}

void StreamEnd::End(int result) {
  if (reason_ != 0) return;
  reason_ = result;
  out_.Add(RDT_MSG_QUIT);
}

void StreamEnd::Abort() {
  if (reason_ == 0) out_.Add(RDT_MSG_ABORT);
  End(RDT_ER_ABORTED);
  if (reason_ != RDT_ER_ABORTED_BY_REMOTE) reason_ = RDT_ER_ABORTED;
}

void StreamEnd::StopOpening() {
  if (reason_ != 0) return;
  out_.Add(RDT_MSG_CREATE_EXIT);
  End(isOpen_ ? RDT_ER_CLOSED : RDT_ER_CREATE_STOPPED);
}

void StreamEnd::Close(Time now) {
  if (isClosing_) return;
  sender_.Flush(now);
  isClosing_ = true;
  silence_ = 0;
}

int StreamEnd::CloseResult() const {
  const bool wasAborted = reason_ == RDT_ER_ABORTED || reason_ == RDT_ER_ABORTED_BY_REMOTE;
  if (wasAborted) return reason_;
  return sender_.hasDelivered() ? 0 : RDT_ER_TIMED_OUT;
}

// ---- timers

milliseconds StreamEnd::period() const {
  return isOpen_ ? kHeartbeat : kOpeningHeartbeat;
}

void StreamEnd::Work(Time now) {
  if (reason_ == 0 && now >= lastHeartbeat_ + period()) SendHeartbeat(now);
  if (reason_ != 0) return;
  sender_.Work(now);
  receiver_.Work(now);
  if (isClosing_) SendEnd(now);
}

Time StreamEnd::due() const {
  if (reason_ != 0) return Time::max();
  const Time next = std::min<Time>({lastHeartbeat_ + period(), sender_.due(), receiver_.due()});
  if (!isClosing_ || !sender_.hasDelivered()) return next;
  return std::min<Time>(next, endSent_ == Time() ? Time() : endSent_ + sender_.Patience(endTries_));
}

void StreamEnd::SendHeartbeat(Time now) {
  out_.Add(Make(RDT_MSG_HEARTBIT, number_));
  lastHeartbeat_ = now;
  if (!isOpen_) return;
  heartbeatSent_ = now;
  const bool saysGoodbye = isClosing_ && sender_.hasDelivered();
  const int mostSilence = saysGoodbye ? kClosingSilence : kMostSilence;
  if (!KeepsSilentDevices() && ++silence_ > mostSilence) End(RDT_ER_CLOSED);
}

// Sends RDT_MSG_FIN once the peer has received everything. Before that, it acknowledges the peer's
// data again. If the peer is closing the stream, too, and an acknowledgement got lost, the peer
// would otherwise report that its data got lost.
void StreamEnd::SendEnd(Time now) {
  if (!sender_.hasDelivered()) return;
  if (endSent_ != Time()) {
    if (now < endSent_ + sender_.Patience(endTries_)) return;
    if (++endTries_ > kMostClosingTries) return End(RDT_ER_CLOSED);
  }
  receiver_.Confirm();
  out_.Add(RDT_MSG_FIN, ~Sequence{0});
  endSent_ = now;
}

// ---- received messages

void StreamEnd::OnMessage(const Message& message, Time now) {
  const bool isForThis = message.type == RDT_MSG_HEARTBIT || message.channelNumber == 0 ||
                         message.channelNumber == number_;
  if (isForThis && reason_ == 0) {
    Handle(message, now);
  } else if (message.type == RDT_MSG_FIN) {
    AnswerLateEnd(message, isForThis);
  }
}

// Answers a repeated RDT_MSG_FIN, whose first answer got lost. By now, the stream that it belongs
// to is closed. This stream is either that one or a later one on the same channel.
void StreamEnd::AnswerLateEnd(const Message& message, bool isForThis) {
  if (isForThis && reason_ != RDT_ER_CLOSED) return;
  const uint8_t peer = isForThis ? out_.peerNumber : stalePeerNumber_;
  out_.Add(Make(RDT_MSG_FIN_ACK, peer, message.sequence));
}

void StreamEnd::Handle(const Message& message, Time now) {
  constexpr uint8_t kVersionWithRanges = 5;
  const uint64_t number = ToNumber(message.sequence);
  switch (message.type) {
    case RDT_MSG_HEARTBIT:
      return OnHeartbeat(message, now);
    case RDT_MSG_HEARTBIT_ACK:
      // Measure the round trip with heartbeats, too. On slow links, data may be retransmitted
      // before its acknowledgement can arrive, and then gives no measurement. Heartbeats from
      // before the stream was open are left out: they are sent so often that an answer can't be
      // matched to one of them.
      if (heartbeatSent_ != Time()) sender_.MeasureRoundTrip(now - heartbeatSent_);
      silence_ = 0;
      isAnswered_ = true;
      return OpenIfBothAreThere();
    case RDT_MSG_DATA:
    case RDT_MSG_URGENT_DATA:
      silence_ = 0;
      isHeard_ = isAnswered_ = true;  // a peer sends data only after it has heard from this side
      receiver_.OnData(message, peerVersion_ < kVersionWithRanges, now);
      return OpenIfBothAreThere();
    case RDT_MSG_DATA_ACK:
    case RDT_MSG_URGENT_DATA_ACK:
      silence_ = 0;
      return sender_.OnAcknowledged(number, number, message.type == RDT_MSG_DATA_ACK, now);
    case RDT_MSG_DATA_ACK2:
      silence_ = 0;
      return sender_.OnAcknowledged(0, number, false, now);
    case RDT_MSG_DATA_SACK2:
      silence_ = 0;
      for (const Range& range : ReadRanges(message)) {
        sender_.OnAcknowledged(ToNumber(range.first), ToNumber(range.last), true, now);
      }
      return;
    case RDT_MSG_FIN:
      if (!isOpen_) return;
      out_.Add(RDT_MSG_FIN_ACK, message.sequence);
      return End(RDT_ER_CLOSED);
    case RDT_MSG_ABORT:
      if (!isOpen_) return ForgetPeer();
      out_.Add(RDT_MSG_ABORT_ACK, message.sequence);
      return End(RDT_ER_ABORTED_BY_REMOTE);
    case RDT_MSG_CREATE_EXIT:
      return End(RDT_ER_CREATE_STOPPED_BY_REMOTE);
    case RDT_MSG_QUIT:
    case RDT_MSG_FIN_ACK:
    case RDT_MSG_ABORT_ACK:
      return isOpen_ ? End(RDT_ER_CLOSED) : ForgetPeer();
  }
}

void StreamEnd::OpenIfBothAreThere() {
  isOpen_ |= options_.isOldPeer ? isHeard_ || isAnswered_ : isHeard_ && isAnswered_;
}

void StreamEnd::OnHeartbeat(const Message& message, Time now) {
  constexpr uint8_t kVersionWithNumbers = 4;
  const bool hasNumber = message.version >= kVersionWithNumbers;
  const uint8_t number = message.channelNumber;
  const bool isStale = hasNumber && IsStale(number);
  // Don't open the stream with the peer's end of an earlier stream, which would accept the data as
  // its own. That end closes soon, when it receives a heartbeat of this stream. A peer that is
  // opening a new stream answers heartbeats, whatever its number is.
  if (isStale && !isAnswered_ && now - start_ < kFarewell) return;
  if (hasNumber && out_.peerNumber != 0 && number != out_.peerNumber) {
    if (isStale || Ahead(number, out_.peerNumber) < 0) return;  // from an earlier stream
    // The peer has opened a new stream, so the old one has ended and its closing messages got lost.
    if (isOpen_) return End(RDT_ER_CLOSED);
    ForgetPeer();
  }
  if (hasNumber && !isStale) out_.peerNumber = number;
  silence_ = 0;
  isHeard_ = true;
  peerVersion_ = message.version;
  out_.Add(Make(RDT_MSG_HEARTBIT_ACK, message.channelNumber, message.sequence));
  OpenIfBothAreThere();
}

// Returns whether the number belongs to the previous stream or to one shortly before it. Stream
// numbers are reused after a while, so a number far behind belongs to a new stream.
bool StreamEnd::IsStale(uint8_t number) const {
  constexpr int kLateEnds = 16;  // how many earlier streams may still send messages
  const int ahead = Ahead(number, stalePeerNumber_);
  return stalePeerNumber_ != 0 && ahead <= 0 && ahead > -kLateEnds;
}

// Waits for a new peer, because the known one has closed its end before the stream was open. The
// peer may try again with another stream number.
void StreamEnd::ForgetPeer() {
  if (out_.peerNumber != 0) stalePeerNumber_ = std::exchange(out_.peerNumber, 0);
  isHeard_ = isAnswered_ = false;
}

}  // namespace uidl::rdt
