#include "uidl/rdt/reliable_stream.h"

#include <algorithm>

#include "rdt.h"
#include "uidl/endpoint.h"

namespace uidl::rdt {
namespace {

using std::chrono::seconds;

constexpr milliseconds kOpeningHeartbeatInterval{100};
constexpr seconds kHeartbeatInterval{1};
// How long the peer may continue to send messages of an earlier stream.
constexpr seconds kEarlierStreamLinger{3};
// A closing stream whose data has arrived waits for the peer's last answer. It ends after this many
// heartbeats without a message from the peer.
constexpr int kMaxMissedHeartbeatsInClose = 5;
// How many times RDT_MSG_FIN is repeated if the peer doesn't answer it, but still sends other
// messages. This takes about half a minute.
constexpr int kMaxFinTries = 30;

uint8_t NextStreamNumber() {
  static std::atomic<uint32_t> count = 0;
  return count++ % 254 + 1;
}

// Returns how far `number` is ahead of `other`, or a negative result if it is behind. Streams are
// numbered in the order in which they are opened. After 254, the numbers start at 1 again.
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

int ReliableStream::GetWriteError() const {
  if (endReason_ != 0) return endReason_;
  return isOpen_ && !isClosing_ ? 0 : RDT_ER_CLOSED;
}

size_t ReliableStream::Read(std::span<uint8_t> buffer) {
  const size_t length = receiver_.Read(buffer);
  if (endReason_ == 0) receiver_.SendWithheldAcknowledgement();
  return length;
}

void ReliableStream::EndStream(int reason) {
  if (endReason_ != 0) return;
  endReason_ = reason;
  out_.AddMessage(RDT_MSG_QUIT);
}

void ReliableStream::AbortStream() {
  if (endReason_ == 0) out_.AddMessage(RDT_MSG_ABORT);
  EndStream(RDT_ER_ABORTED);
  if (endReason_ != RDT_ER_ABORTED_BY_REMOTE) endReason_ = RDT_ER_ABORTED;
}

void ReliableStream::StopOpeningStream() {
  if (endReason_ != 0) return;
  out_.AddMessage(RDT_MSG_CREATE_EXIT);
  EndStream(isOpen_ ? RDT_ER_CLOSED : RDT_ER_CREATE_STOPPED);
}

void ReliableStream::Close(Time now) {
  if (isClosing_) return;
  sender_.Flush(now);
  isClosing_ = true;
  missedHeartbeats_ = 0;
}

int ReliableStream::GetDeliveryError() const {
  const bool wasAborted = endReason_ == RDT_ER_ABORTED || endReason_ == RDT_ER_ABORTED_BY_REMOTE;
  if (wasAborted) return endReason_;
  return sender_.hasDeliveredAllData() ? 0 : RDT_ER_TIMED_OUT;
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
  if (!isClosing_ || !sender_.hasDeliveredAllData()) return next;
  return std::min<Time>(
      next, finSentAt_ == Time() ? Time() : finSentAt_ + sender_.RetransmissionTimeout(finTries_));
}

void ReliableStream::SendHeartbeat(Time now) {
  out_.AddMessage(MakeMessage(RDT_MSG_HEARTBIT, streamNumber_));
  lastHeartbeat_ = now;
  if (!isOpen_) return;
  measuredHeartbeat_ = now;
  const bool isWaitingForFinAnswer = isClosing_ && sender_.hasDeliveredAllData();
  const int maxMissed = isWaitingForFinAnswer ? kMaxMissedHeartbeatsInClose : kMaxMissedHeartbeats;
  if (!AreTimeoutsDisabled() && ++missedHeartbeats_ > maxMissed) EndStream(RDT_ER_CLOSED);
}

// Sends RDT_MSG_FIN after the peer has received all data. Also repeats the last acknowledgement,
// because the peer may be closing the stream, too, and still be waiting for it.
void ReliableStream::SendFinIfDue(Time now) {
  if (!sender_.hasDeliveredAllData()) return;
  if (finSentAt_ != Time()) {
    if (now < finSentAt_ + sender_.RetransmissionTimeout(finTries_)) return;
    if (++finTries_ > kMaxFinTries) return EndStream(RDT_ER_CLOSED);
  }
  receiver_.AcknowledgeReceivedPackets();
  out_.AddMessage(RDT_MSG_FIN, ~Sequence{0});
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

// Answers an RDT_MSG_FIN for a stream that is already closed. The peer repeats this message until
// it receives an answer.
void ReliableStream::AnswerRepeatedFin(const Message& message, bool isFinOfThisStream) {
  if (isFinOfThisStream && endReason_ != RDT_ER_CLOSED) return;
  const uint8_t peer = isFinOfThisStream ? out_.peerStreamNumber : previousPeerStreamNumber_;
  out_.AddMessage(MakeMessage(RDT_MSG_FIN_ACK, peer, message.sequence));
}

void ReliableStream::HandleMessage(const Message& message, Time now) {
  constexpr uint8_t kVersionWithRanges = 5;
  const uint64_t number = ToPacketNumber(message.sequence);
  switch (message.type) {
    case RDT_MSG_HEARTBIT:
      return AnswerHeartbeat(message, now);
    case RDT_MSG_HEARTBIT_ACK:
      // Measure the round trip with heartbeats, because it can't be measured with retransmitted
      // data. measuredHeartbeat_ is 0 until the stream is open. Before that, heartbeats are sent so
      // often that it isn't clear which one was answered.
      if (measuredHeartbeat_ != Time()) sender_.UpdateAverageRoundTrip(now - measuredHeartbeat_);
      missedHeartbeats_ = 0;
      hasPeerAnswered_ = true;
      return OpenIfPeerIsReady();
    case RDT_MSG_DATA:
    case RDT_MSG_URGENT_DATA:
      missedHeartbeats_ = 0;
      // A peer that sends data has already received a message from this side.
      hasReceivedFromPeer_ = hasPeerAnswered_ = true;
      receiver_.ReceiveDataPacket(message, peerVersion_ < kVersionWithRanges, now);
      return OpenIfPeerIsReady();
    case RDT_MSG_DATA_ACK:
    case RDT_MSG_URGENT_DATA_ACK:
      missedHeartbeats_ = 0;
      return sender_.MarkPacketsAsAcknowledged(number, number, message.type == RDT_MSG_DATA_ACK,
                                               now);
    case RDT_MSG_DATA_ACK2:
      missedHeartbeats_ = 0;
      return sender_.MarkPacketsAsAcknowledged(0, number, false, now);
    case RDT_MSG_DATA_SACK2:
      missedHeartbeats_ = 0;
      for (const Range& range : ReadAcknowledgedRanges(message)) {
        sender_.MarkPacketsAsAcknowledged(ToPacketNumber(range.first), ToPacketNumber(range.last),
                                          true, now);
      }
      return;
    case RDT_MSG_FIN:
      if (!isOpen_) return;
      out_.AddMessage(RDT_MSG_FIN_ACK, message.sequence);
      return EndStream(RDT_ER_CLOSED);
    case RDT_MSG_ABORT:
      if (!isOpen_) return ForgetPeer();
      out_.AddMessage(RDT_MSG_ABORT_ACK, message.sequence);
      return EndStream(RDT_ER_ABORTED_BY_REMOTE);
    case RDT_MSG_CREATE_EXIT:
      return EndStream(RDT_ER_CREATE_STOPPED_BY_REMOTE);
    case RDT_MSG_QUIT:
    case RDT_MSG_FIN_ACK:
    case RDT_MSG_ABORT_ACK:
      return isOpen_ ? EndStream(RDT_ER_CLOSED) : ForgetPeer();
  }
}

void ReliableStream::OpenIfPeerIsReady() {
  isOpen_ |= options_.isOldPeer ? hasReceivedFromPeer_ || hasPeerAnswered_
                                : hasReceivedFromPeer_ && hasPeerAnswered_;
}

void ReliableStream::AnswerHeartbeat(const Message& message, Time now) {
  constexpr uint8_t kVersionWithNumbers = 4;
  const bool hasNumber = message.version >= kVersionWithNumbers;
  const uint8_t number = message.streamNumber;
  const bool isStale = hasNumber && IsFromEarlierStream(number);
  // The peer may not have closed an earlier stream yet, so ignore heartbeats with an old number for
  // a few seconds. But if the peer has already answered a heartbeat from this side, it has opened a
  // new stream, even if the number looks old.
  if (isStale && !hasPeerAnswered_ && now - startTime_ < kEarlierStreamLinger) return;
  if (hasNumber && out_.peerStreamNumber != 0 && number != out_.peerStreamNumber) {
    // Ignore a late heartbeat of an earlier stream.
    if (isStale || StreamsAhead(number, out_.peerStreamNumber) < 0) return;
    // The peer has already opened its next stream, so this one has ended.
    if (isOpen_) return EndStream(RDT_ER_CLOSED);
    ForgetPeer();
  }
  if (hasNumber && !isStale) out_.peerStreamNumber = number;
  missedHeartbeats_ = 0;
  hasReceivedFromPeer_ = true;
  peerVersion_ = message.version;
  out_.AddMessage(MakeMessage(RDT_MSG_HEARTBIT_ACK, message.streamNumber, message.sequence));
  OpenIfPeerIsReady();
}

// Returns whether this number probably belongs to an earlier stream of the peer: it is the number
// of the previous stream on this channel, or slightly lower. Much lower numbers belong to new
// streams, because numbers are reused.
bool ReliableStream::IsFromEarlierStream(uint8_t streamNumber) const {
  constexpr int kMaxEarlierStreams = 16;  // the previous stream and the 15 before it
  const int ahead = StreamsAhead(streamNumber, previousPeerStreamNumber_);
  return previousPeerStreamNumber_ != 0 && ahead <= 0 && ahead > -kMaxEarlierStreams;
}

// Called when the peer has closed its end before the stream was open. The peer may try again with a
// new stream number, so wait for its next heartbeat.
void ReliableStream::ForgetPeer() {
  if (out_.peerStreamNumber != 0)
    previousPeerStreamNumber_ = std::exchange(out_.peerStreamNumber, 0);
  hasReceivedFromPeer_ = hasPeerAnswered_ = false;
}

}  // namespace uidl::rdt
