#include "uidl/rdt/reliable_stream.h"

#include <algorithm>

#include "rdt.h"
#include "uidl/endpoint.h"

namespace uidl::rdt {
namespace {

using std::chrono::seconds;

constexpr milliseconds kOpeningHeartbeatInterval{100};
constexpr seconds kHeartbeatInterval{1};
// How long the peer's end of an earlier stream may continue to send messages.
constexpr seconds kEarlierStreamLinger{3};
// After this many heartbeats without a message from the peer, a stream that is closing ends.
constexpr int kMaxMissedHeartbeatsInClose = 5;
// How often RDT_MSG_FIN is repeated if the peer is alive but doesn't answer it. This takes about
// half a minute.
constexpr int kMaxFinTries = 30;

uint8_t NextStreamNumber() {
  static std::atomic<uint32_t> count = 0;
  return count++ % 254 + 1;
}

// Returns how many streams later than `other` the stream `number` was opened. Negative if it was
// earlier.
int StreamsAhead(uint8_t number, uint8_t other) {
  return static_cast<int8_t>(number - other);
}

}  // namespace

ReliableStream::ReliableStream(const Options& options, Time now)
    : options_(options),
      streamNumber_(NextStreamNumber()),
      startTime_(now),
      sender_(out_, options.packetDataSize, now),
      previousPeerStreamNumber_(options.previousPeerStreamNumber) {}

int ReliableStream::WriteError() const {
  if (endReason_ != 0) return endReason_;
  return isOpen_ && !isClosing_ ? 0 : RDT_ER_CLOSED;
}

size_t ReliableStream::Read(std::span<uint8_t> buffer) {
  const size_t length = receiver_.Read(buffer);
  if (endReason_ == 0) receiver_.SendWithheldAcknowledgement();
  return length;
}

void ReliableStream::End(int reason) {
  if (endReason_ != 0) return;
  endReason_ = reason;
  out_.Add(RDT_MSG_QUIT);
}

void ReliableStream::Abort() {
  if (endReason_ == 0) out_.Add(RDT_MSG_ABORT);
  End(RDT_ER_ABORTED);
  if (endReason_ != RDT_ER_ABORTED_BY_REMOTE) endReason_ = RDT_ER_ABORTED;
}

void ReliableStream::StopOpening() {
  if (endReason_ != 0) return;
  out_.Add(RDT_MSG_CREATE_EXIT);
  End(isOpen_ ? RDT_ER_CLOSED : RDT_ER_CREATE_STOPPED);
}

void ReliableStream::Close(Time now) {
  if (isClosing_) return;
  sender_.Flush(now);
  isClosing_ = true;
  missedHeartbeats_ = 0;
}

int ReliableStream::CloseResult() const {
  const bool wasAborted = endReason_ == RDT_ER_ABORTED || endReason_ == RDT_ER_ABORTED_BY_REMOTE;
  if (wasAborted) return endReason_;
  return sender_.hasDeliveredAll() ? 0 : RDT_ER_TIMED_OUT;
}

// ---- timers

milliseconds ReliableStream::heartbeatInterval() const {
  return isOpen_ ? kHeartbeatInterval : kOpeningHeartbeatInterval;
}

void ReliableStream::SendDuePackets(Time now) {
  if (endReason_ == 0 && now >= lastHeartbeat_ + heartbeatInterval()) SendHeartbeat(now);
  if (endReason_ != 0) return;
  sender_.SendDuePackets(now);
  receiver_.SendDueAcknowledgements(now);
  if (isClosing_) SendFinIfDue(now);
}

Time ReliableStream::nextDueTime() const {
  if (endReason_ != 0) return Time::max();
  const Time next = std::min<Time>(
      {lastHeartbeat_ + heartbeatInterval(), sender_.nextDueTime(), receiver_.nextDueTime()});
  if (!isClosing_ || !sender_.hasDeliveredAll()) return next;
  return std::min<Time>(
      next, finSentAt_ == Time() ? Time() : finSentAt_ + sender_.RetransmissionTimeout(finTries_));
}

void ReliableStream::SendHeartbeat(Time now) {
  out_.Add(MakeMessage(RDT_MSG_HEARTBIT, streamNumber_));
  lastHeartbeat_ = now;
  if (!isOpen_) return;
  measuredHeartbeat_ = now;
  const bool saysGoodbye = isClosing_ && sender_.hasDeliveredAll();
  const int mostSilence = saysGoodbye ? kMaxMissedHeartbeatsInClose : kMaxMissedHeartbeats;
  if (!AreTimeoutsDisabled() && ++missedHeartbeats_ > mostSilence) End(RDT_ER_CLOSED);
}

// Sends RDT_MSG_FIN once the peer has received everything. Before that, it acknowledges the peer's
// data again. If the peer is closing the stream, too, and an acknowledgement got lost, the peer
// would otherwise report that its data got lost.
void ReliableStream::SendFinIfDue(Time now) {
  if (!sender_.hasDeliveredAll()) return;
  if (finSentAt_ != Time()) {
    if (now < finSentAt_ + sender_.RetransmissionTimeout(finTries_)) return;
    if (++finTries_ > kMaxFinTries) return End(RDT_ER_CLOSED);
  }
  receiver_.AcknowledgeReceivedPackets();
  out_.Add(RDT_MSG_FIN, ~Sequence{0});
  finSentAt_ = now;
}

// ---- received messages

void ReliableStream::OnMessage(const Message& message, Time now) {
  const bool isForThisStream = message.type == RDT_MSG_HEARTBIT || message.streamNumber == 0 ||
                               message.streamNumber == streamNumber_;
  if (isForThisStream && endReason_ == 0) {
    HandleMessage(message, now);
  } else if (message.type == RDT_MSG_FIN) {
    AnswerRepeatedFin(message, isForThisStream);
  }
}

// Answers a repeated RDT_MSG_FIN, whose first answer got lost. By now, the stream that it belongs
// to is closed. This stream is either that one or a later one on the same channel.
void ReliableStream::AnswerRepeatedFin(const Message& message, bool isForThisStream) {
  if (isForThisStream && endReason_ != RDT_ER_CLOSED) return;
  const uint8_t peer = isForThisStream ? out_.peerStreamNumber : previousPeerStreamNumber_;
  out_.Add(MakeMessage(RDT_MSG_FIN_ACK, peer, message.sequence));
}

void ReliableStream::HandleMessage(const Message& message, Time now) {
  constexpr uint8_t kVersionWithRanges = 5;
  const uint64_t number = ToPacketNumber(message.sequence);
  switch (message.type) {
    case RDT_MSG_HEARTBIT:
      return OnHeartbeat(message, now);
    case RDT_MSG_HEARTBIT_ACK:
      // Measure the round trip with heartbeats, too. On slow links, data may be retransmitted
      // before its acknowledgement can arrive, and then gives no measurement. Heartbeats from
      // before the stream was open are left out: they are sent so often that an answer can't be
      // matched to one of them.
      if (measuredHeartbeat_ != Time()) sender_.AddRoundTrip(now - measuredHeartbeat_);
      missedHeartbeats_ = 0;
      hasPeerAnswered_ = true;
      return OpenIfPeerIsReady();
    case RDT_MSG_DATA:
    case RDT_MSG_URGENT_DATA:
      missedHeartbeats_ = 0;
      hasHeardPeer_ = hasPeerAnswered_ =
          true;  // a peer sends data only after it has heard from this side
      receiver_.OnData(message, peerVersion_ < kVersionWithRanges, now);
      return OpenIfPeerIsReady();
    case RDT_MSG_DATA_ACK:
    case RDT_MSG_URGENT_DATA_ACK:
      missedHeartbeats_ = 0;
      return sender_.OnAcknowledged(number, number, message.type == RDT_MSG_DATA_ACK, now);
    case RDT_MSG_DATA_ACK2:
      missedHeartbeats_ = 0;
      return sender_.OnAcknowledged(0, number, false, now);
    case RDT_MSG_DATA_SACK2:
      missedHeartbeats_ = 0;
      for (const Range& range : ReadAcknowledgedRanges(message)) {
        sender_.OnAcknowledged(ToPacketNumber(range.first), ToPacketNumber(range.last), true, now);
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

void ReliableStream::OpenIfPeerIsReady() {
  isOpen_ |=
      options_.isOldPeer ? hasHeardPeer_ || hasPeerAnswered_ : hasHeardPeer_ && hasPeerAnswered_;
}

void ReliableStream::OnHeartbeat(const Message& message, Time now) {
  constexpr uint8_t kVersionWithNumbers = 4;
  const bool hasNumber = message.version >= kVersionWithNumbers;
  const uint8_t number = message.streamNumber;
  const bool isStale = hasNumber && IsFromEarlierStream(number);
  // Don't open the stream with the peer's end of an earlier stream, which would accept the data as
  // its own. That end closes soon, when it receives a heartbeat of this stream. A peer that is
  // opening a new stream answers heartbeats, whatever its number is.
  if (isStale && !hasPeerAnswered_ && now - startTime_ < kEarlierStreamLinger) return;
  if (hasNumber && out_.peerStreamNumber != 0 && number != out_.peerStreamNumber) {
    if (isStale || StreamsAhead(number, out_.peerStreamNumber) < 0)
      return;  // from an earlier stream
    // The peer has opened a new stream, so the old one has ended and its closing messages got lost.
    if (isOpen_) return End(RDT_ER_CLOSED);
    ForgetPeer();
  }
  if (hasNumber && !isStale) out_.peerStreamNumber = number;
  missedHeartbeats_ = 0;
  hasHeardPeer_ = true;
  peerVersion_ = message.version;
  out_.Add(MakeMessage(RDT_MSG_HEARTBIT_ACK, message.streamNumber, message.sequence));
  OpenIfPeerIsReady();
}

// Returns whether the number belongs to the previous stream or to one shortly before it. Stream
// numbers are reused after a while, so a number far behind belongs to a new stream.
bool ReliableStream::IsFromEarlierStream(uint8_t streamNumber) const {
  constexpr int kMaxEarlierStreams = 16;  // how many earlier streams may still send messages
  const int ahead = StreamsAhead(streamNumber, previousPeerStreamNumber_);
  return previousPeerStreamNumber_ != 0 && ahead <= 0 && ahead > -kMaxEarlierStreams;
}

// Waits for a new peer, because the known one has closed its end before the stream was open. The
// peer may try again with another stream number.
void ReliableStream::ForgetPeer() {
  if (out_.peerStreamNumber != 0)
    previousPeerStreamNumber_ = std::exchange(out_.peerStreamNumber, 0);
  hasHeardPeer_ = hasPeerAnswered_ = false;
}

}  // namespace uidl::rdt
