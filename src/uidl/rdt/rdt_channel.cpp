#include "uidl/rdt/rdt_channel.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/bytes.h"
#include "base/thread.h"
#include "rdt.h"
#include "uidl.h"
#include "uidl/kit.h"

namespace uidl {
namespace {

using std::chrono::microseconds;
using std::chrono::seconds;

constexpr milliseconds kOpeningHeartbeat{100};
constexpr seconds kHeartbeat{1};
constexpr seconds kFarewell{3};        // for which ends of earlier streams may go on
constexpr int kClosingSilence = 5;     // heartbeats that a close waits for the other end
constexpr int kMostClosingTries = 30;  // half a minute: the other end lives, but doesn't answer
constexpr milliseconds kPause{50};     // after which what is owed is acknowledged
constexpr milliseconds kGather{20};    // how long data waits for more, to share a packet
constexpr milliseconds kLook{10};      // how soon a stop is noticed

constexpr double kFirstWindow = 1000;
constexpr double kLargestWindow = 65000;
constexpr double kSharedWindow = 80;  // at least so many may be on their way, over all channels

constexpr size_t kMostUnsent = 1 << 20;  // bytes
constexpr size_t kMostUnread = 4 << 20;  // bytes; more isn't acknowledged until some are read
constexpr size_t kMostEarly = 4096;      // packets

std::atomic<int> openChannels = 0;

uint8_t NewNumber() {
  static std::atomic<uint32_t> count = 0;
  return count++ % 254 + 1;
}

// Above 0 for an end that was opened later than the other.
int Ahead(uint8_t number, uint8_t other) {
  return static_cast<int8_t>(number - other);
}

}  // namespace

RdtChannel::RdtChannel(std::shared_ptr<Session> session, uint8_t channel, const Options& options)
    : session_(std::move(session)),
      channel_(channel),
      options_(options),
      number_(NewNumber()),
      stalePeerNumber_(options.stalePeerNumber),
      window_(kFirstWindow),
      fullWindow_(kFirstWindow),
      windowStart_(Clock::now()) {
  ++openChannels;
  onError_ = session_->ChannelOn(channel, *this);
  if (onError_ == 0 && !base::StartThread(thread_, "rdt_send", [this] { Run(); })) {
    session_->ChannelOff(channel_);
    onError_ = RDT_ER_NO_THREAD;
  }
}

RdtChannel::~RdtChannel() {
  --openChannels;
  if (onError_ != 0) return;
  Abort();
  thread_.join();
}

int RdtChannel::Open(milliseconds limit, const std::atomic<bool>& stop) {
  if (onError_ != 0) return onError_;
  const auto deadline = limit > milliseconds(0) ? Clock::now() + limit : Time::max();
  std::unique_lock lock(mutex_);
  while (!isOpen_ && end_ == 0) {
    if (stop || Clock::now() >= deadline) return RDT_ER_TIMED_OUT;
    changed_.wait_until(lock, std::min(deadline, Clock::now() + kLook));
  }
  return isOpen_ ? 0 : end_;  // also if it is over by now: there may be something to read
}

void RdtChannel::StopOpening() {
  std::unique_lock lock(mutex_);
  if (end_ != 0) return;
  SendNotice(rdt::RDT_MSG_CREATE_EXIT);
  End(isOpen_ ? RDT_ER_CLOSED : RDT_ER_CREATE_STOPPED);
  SendPackets(lock);
}

bool RdtChannel::Read(std::span<uint8_t> room) {
  while (!room.empty()) {
    constexpr std::chrono::hours kLongest{1};
    const int length = ReadSome(room, kLongest);
    if (length == RDT_ER_TIMED_OUT) continue;
    if (length < 0) return false;
    room = room.subspan(length);
  }
  return true;
}

int RdtChannel::ReadSome(std::span<uint8_t> room, milliseconds limit) {
  std::unique_lock lock(mutex_);
  readable_.wait_for(lock, limit, [&] { return readAt_ < ready_.size() || end_ != 0; });
  if (end_ == RDT_ER_ABORTED || end_ == RDT_ER_ABORTED_BY_REMOTE) return end_;
  if (readAt_ == ready_.size()) return end_ != 0 ? end_ : RDT_ER_TIMED_OUT;
  const size_t length = ready_.copy(reinterpret_cast<char*>(room.data()), room.size(), readAt_);
  readAt_ += length;
  if (readAt_ >= ready_.size() / 2) {
    ready_.erase(0, readAt_);
    readAt_ = 0;
  }
  if (waitsForReader_ && end_ == 0) {
    SendAcknowledgement();
    SendPackets(lock);
  }
  return static_cast<int>(length);
}

int RdtChannel::WriteError() const {
  if (end_ != 0) return end_;
  return isOpen_ && !isClosing_ ? 0 : RDT_ER_CLOSED;
}

int RdtChannel::Write(std::string_view bytes, bool isSentNow) {
  const int length = static_cast<int>(bytes.size());
  std::unique_lock lock(mutex_);
  if (const int error = WriteError(); error != 0) return error;
  if (sendBuffer_ > 0 && unsentBytes_ + bytes.size() > static_cast<size_t>(sendBuffer_)) {
    return RDT_ER_SEND_BUFFER_FULL;
  }
  const auto isFull = [&] { return sendBuffer_ == -1 && unsentBytes_ > kMostUnsent; };
  const bool mayWait = MayWait();
  if (!mayWait && isFull()) return UIDL_ER_STOPPED;
  while (!bytes.empty()) {
    writable_.wait(lock, [&] { return !mayWait || !isFull() || WriteError() != 0; });
    if (const int error = WriteError(); error != 0) return error;
    // Some of it goes out before all of it is taken.
    constexpr size_t kAtOnce = 32;
    const size_t taken = std::min(bytes.size(), kAtOnce * options_.packetData);
    if (written_.empty()) lastWrite_ = Clock::now();
    written_ += bytes.substr(0, taken);
    bytes.remove_prefix(taken);
    Pack(isSentNow && bytes.empty() ? 1 : options_.packetData);
    SendPackets(lock);
    lock.lock();
  }
  if (!written_.empty()) changed_.notify_all();  // the thread sends it in a moment
  return length;
}

int RdtChannel::Flush() {
  std::unique_lock lock(mutex_);
  if (const int error = WriteError(); error != 0) return error;
  Pack(1);
  SendPackets(lock);
  return 0;
}

int RdtChannel::WriteUrgent(std::string_view bytes) {
  if (bytes.size() > options_.packetData) return RDT_ER_INVALID_ARGUMENT;
  std::unique_lock lock(mutex_);
  if (const int error = WriteError(); error != 0) return error;
  Pack(1);
  Queue(rdt::RDT_MSG_URGENT_DATA, bytes);
  SendOutgoing(firstNumber_ + outgoing_.size() - 1, Clock::now());
  SendPackets(lock);
  return 0;
}

// Makes packets of what was written, as long as there are so many bytes.
void RdtChannel::Pack(size_t least) {
  size_t at = 0;
  for (; written_.size() - at >= least && at < written_.size();) {
    const auto data = std::string_view(written_).substr(at, options_.packetData);
    Queue(rdt::RDT_MSG_DATA, data);
    at += data.size();
  }
  written_.erase(0, at);
  SendNew(Clock::now());
}

void RdtChannel::Queue(rdt::MsgType type, std::string_view data) {
  const rdt::Sequence sequence = rdt::ToSequence(firstNumber_ + outgoing_.size());
  outgoing_.push_back(
      {std::make_shared<std::string>(rdt::Make(type, peerNumber_, sequence, data)), data.size()});
  unsentBytes_ += data.size();
}

int RdtChannel::Close() {
  std::unique_lock lock(mutex_);
  if (end_ == 0 && isOpen_) {
    Pack(1);
    isClosing_ = true;
    silence_ = 0;
    quietTries_ = 0;
    SendPackets(lock);
    lock.lock();
    changed_.notify_all();
    writable_.notify_all();
    changed_.wait(lock, [&] { return end_ != 0; });
  }
  const bool hasFailed = end_ == RDT_ER_ABORTED_BY_REMOTE || end_ == RDT_ER_TIMED_OUT;
  const int result = hasFailed ? end_ : 0;
  End(RDT_ER_CLOSED);
  SendPackets(lock);
  LeaveChannel();
  return result;
}

int RdtChannel::Abort() {
  std::unique_lock lock(mutex_);
  const int result = end_ == RDT_ER_ABORTED_BY_REMOTE ? end_ : 0;
  if (end_ == 0) SendNotice(rdt::RDT_MSG_ABORT);
  End(RDT_ER_ABORTED);
  if (result == 0) end_ = RDT_ER_ABORTED;
  readable_.notify_all();
  SendPackets(lock);
  LeaveChannel();
  return result;
}

void RdtChannel::LeaveChannel() {
  if (hasLeft_.exchange(true)) return;
  { const std::lock_guard inOrder(sending_); }  // another thread may send the last packets
  session_->ChannelOff(channel_);
}

void RdtChannel::End(int result) {
  if (end_ != 0) return;
  end_ = result;
  SendNotice(rdt::RDT_MSG_QUIT);
  changed_.notify_all();
  readable_.notify_all();
  writable_.notify_all();
}

int RdtChannel::SetSendBuffer(int bytes) {
  const std::lock_guard lock(mutex_);
  if (end_ != 0) return end_;
  sendBuffer_ = bytes;
  return 0;
}

int RdtChannel::SetHeldAcknowledgements(uint32_t packets) {
  const std::lock_guard lock(mutex_);
  if (end_ != 0) return RDT_ER_CLOSED;
  heldAcknowledgements_ = packets;
  return 0;
}

RdtChannel::Status RdtChannel::status() {
  const std::lock_guard lock(mutex_);
  size_t unread = ready_.size() - readAt_;
  for (const auto& [number, data] : early_) unread += data.size();
  return {silence_, unsentBytes_, unread, static_cast<uint16_t>(window_)};
}

bool RdtChannel::hasEnded() {
  const std::lock_guard lock(mutex_);
  return end_ != 0;
}

bool RdtChannel::hasDelivered() {
  const std::lock_guard lock(mutex_);
  return outgoing_.empty() && written_.empty();
}

uint8_t RdtChannel::peerNumber() {
  const std::lock_guard lock(mutex_);
  return peerNumber_;
}

void RdtChannel::SendPackets(std::unique_lock<std::mutex>& lock) {
  const bool isNothing = toSend_.empty();
  lock.unlock();
  if (isNothing) return;
  const std::lock_guard inOrder(sending_);
  lock.lock();
  const std::vector<Packet> packets = std::exchange(toSend_, {});
  lock.unlock();
  if (packets.empty()) return;
  std::vector<std::span<const uint8_t>> messages;
  for (const Packet& packet : packets) messages.push_back(base::AsBytes(*packet));
  const int result = session_->WriteAll(channel_, messages);
  if (result >= 0) return;
  const std::lock_guard again(mutex_);
  End(result);
  toSend_.clear();
}

void RdtChannel::Run() {
  std::unique_lock lock(mutex_);
  Time lastHeartbeat;
  while (end_ == 0) {
    const Time now = Clock::now();
    const milliseconds period = isOpen_ ? kHeartbeat : kOpeningHeartbeat;
    const int mostSilence = isClosing_ ? kClosingSilence : kMostSilence;
    if (now >= lastHeartbeat + period) {
      Send(rdt::Make(rdt::RDT_MSG_HEARTBIT, number_));
      lastHeartbeat = now;
      if (isOpen_) heartbeatSent_ = now;
      if (isOpen_ && !KeepsSilentDevices() && ++silence_ > mostSilence) End(RDT_ER_CLOSED);
    }
    Time next = std::min<Time>(lastHeartbeat + period, SendLate(now));
    if (!written_.empty()) {
      if (now >= lastWrite_ + kGather) Pack(1);
      if (!written_.empty()) next = std::min<Time>(next, lastWrite_ + kGather);
    }
    if (isClosing_) next = std::min(next, SendEnd(now));
    if (owedAcknowledgements_ > 0 || range_) {
      const Time pause = lastData_ + kPause;
      if (now >= pause) {
        if (owedAcknowledgements_ > 0) SendAcknowledgement();
        if (range_) SendRange();
      } else {
        next = std::min(next, pause);
      }
    }
    if (!toSend_.empty()) {
      SendPackets(lock);
      lock.lock();
      continue;
    }
    changed_.wait_until(lock, next);
  }
  SendPackets(lock);
}

void RdtChannel::OnEnd(SessionStatus status) {
  const std::lock_guard lock(mutex_);
  End(status);
  toSend_.clear();
}

void RdtChannel::OnMessage(std::span<const uint8_t> bytes) {
  const auto message = rdt::Read(bytes);
  if (!message) return;
  std::unique_lock lock(mutex_);
  const bool isForThis = message->type == rdt::RDT_MSG_HEARTBIT || message->channelNumber == 0 ||
                         message->channelNumber == number_;
  if (isForThis && end_ == 0) {
    Handle(*message);
  } else if (message->type == rdt::RDT_MSG_FIN) {
    AnswerLateEnd(*message, isForThis);
  }
  // Packets come many at a time: the thread sends their acknowledgements together.
  const bool canWait = message->type == rdt::RDT_MSG_DATA && end_ == 0;
  if (!canWait) return SendPackets(lock);
  if (!toSend_.empty()) changed_.notify_all();
}

// The first answer got lost. By now this end is closed, or another one has taken its place.
void RdtChannel::AnswerLateEnd(const rdt::Message& message, bool isForThis) {
  if (isForThis && end_ != RDT_ER_CLOSED) return;
  const uint8_t peer = isForThis ? peerNumber_ : stalePeerNumber_;
  Send(rdt::Make(rdt::RDT_MSG_FIN_ACK, peer, message.sequence));
}

void RdtChannel::Handle(const rdt::Message& message) {
  const uint64_t number = rdt::ToNumber(message.sequence);
  switch (message.type) {
    case rdt::RDT_MSG_HEARTBIT:
      return OnHeartbeat(message);
    case rdt::RDT_MSG_HEARTBIT_ACK:
      // Also for links on which data is sent again before its answer can be here. Those of the
      // opening follow each other too fast to tell whose answer this is.
      if (heartbeatSent_ != Time()) MeasureRoundTrip(Clock::now() - heartbeatSent_);
      silence_ = 0;
      isAnswered_ = true;
      break;
    case rdt::RDT_MSG_DATA:
    case rdt::RDT_MSG_URGENT_DATA:
      isAnswered_ = true;  // who sends data has heard this end
      OnData(message);
      break;
    case rdt::RDT_MSG_DATA_ACK:
    case rdt::RDT_MSG_URGENT_DATA_ACK:
      return OnAcknowledged(number, number, message.type == rdt::RDT_MSG_DATA_ACK);
    case rdt::RDT_MSG_DATA_ACK2:
      return OnAcknowledged(0, number, false);
    case rdt::RDT_MSG_DATA_SACK2:
      for (const rdt::Range& range : rdt::ReadRanges(message)) {
        OnAcknowledged(rdt::ToNumber(range.first), rdt::ToNumber(range.last), true);
      }
      return;
    case rdt::RDT_MSG_FIN:
      if (!isOpen_) return;
      Send(rdt::Make(rdt::RDT_MSG_FIN_ACK, peerNumber_, message.sequence));
      return End(RDT_ER_CLOSED);
    case rdt::RDT_MSG_ABORT:
      if (!isOpen_) return ForgetPeer();
      Send(rdt::Make(rdt::RDT_MSG_ABORT_ACK, peerNumber_, message.sequence));
      return End(RDT_ER_ABORTED_BY_REMOTE);
    case rdt::RDT_MSG_CREATE_EXIT:
      return End(RDT_ER_CREATE_STOPPED_BY_REMOTE);
    case rdt::RDT_MSG_QUIT:
    case rdt::RDT_MSG_FIN_ACK:
    case rdt::RDT_MSG_ABORT_ACK:
      return isOpen_ ? End(RDT_ER_CLOSED) : ForgetPeer();
  }
  const bool isThere = options_.isOldPeer ? isHeard_ || isAnswered_ : isHeard_ && isAnswered_;
  if (isOpen_ || !isThere) return;
  isOpen_ = true;
  changed_.notify_all();
}

void RdtChannel::OnHeartbeat(const rdt::Message& message) {
  constexpr uint8_t kVersionWithNumbers = 4;
  const bool hasNumber = message.version >= kVersionWithNumbers;
  const uint8_t number = message.channelNumber;
  const bool isStale = hasNumber && IsStale(number);
  // It would take data for its own stream, and ends once it hears this end. One that waits for a
  // stream answers.
  if (isStale && !isAnswered_ && Clock::now() - start_ < kFarewell) return;
  if (hasNumber && peerNumber_ != 0 && number != peerNumber_) {
    if (isStale || Ahead(number, peerNumber_) < 0) return;  // an earlier end
    // The known one is gone, and its goodbyes got lost.
    if (isOpen_) return End(RDT_ER_CLOSED);
    ForgetPeer();
  }
  if (hasNumber && !isStale) peerNumber_ = number;
  silence_ = 0;
  isHeard_ = true;
  peerVersion_ = message.version;
  Send(rdt::Make(rdt::RDT_MSG_HEARTBIT_ACK, message.channelNumber, message.sequence));
  if (isOpen_ || !(isAnswered_ || options_.isOldPeer)) return;
  isOpen_ = true;
  changed_.notify_all();
}

// Numbers come round again, so those far behind are new.
bool RdtChannel::IsStale(uint8_t number) const {
  constexpr int kLateEnds = 16;  // that may still be heard
  const int ahead = Ahead(number, stalePeerNumber_);
  return stalePeerNumber_ != 0 && ahead <= 0 && ahead > -kLateEnds;
}

// The other end didn't wait until this one was open. It may try again, with another number.
void RdtChannel::ForgetPeer() {
  if (peerNumber_ != 0) stalePeerNumber_ = std::exchange(peerNumber_, 0);
  isHeard_ = isAnswered_ = false;
}

// What there is no room for isn't taken, and comes again. Newer peers stop before, since nobody
// answers them.
void RdtChannel::OnData(const rdt::Message& message) {
  constexpr uint8_t kVersionWithRanges = 5;
  const uint64_t number = rdt::ToNumber(message.sequence);
  silence_ = 0;
  isHeard_ = true;
  const bool isAnsweredAtOnce =
      message.type == rdt::RDT_MSG_URGENT_DATA || peerVersion_ < kVersionWithRanges;
  if (ready_.size() - readAt_ > (isAnsweredAtOnce ? 1 : 2) * kMostUnread) return;
  if (early_.size() > kMostEarly && number != expected_) return;
  lastData_ = Clock::now();
  const uint64_t expected = expected_;
  Store(message);
  if (isAnsweredAtOnce) {
    const auto answer = static_cast<rdt::MsgType>(message.type | 0x40);
    return Send(rdt::Make(answer, peerNumber_, message.sequence));
  }
  const bool owed = owedAcknowledgements_ > 0 || range_;
  Acknowledge(number, expected);
  if (!owed && (owedAcknowledgements_ > 0 || range_)) changed_.notify_all();
}

void RdtChannel::Store(const rdt::Message& message) {
  const uint64_t number = rdt::ToNumber(message.sequence);
  if (number < expected_) return;
  if (number > expected_) {
    early_.try_emplace(number, message.data.begin(), message.data.end());
    return;
  }
  const bool wasEmpty = readAt_ == ready_.size();
  ready_.append(message.data.begin(), message.data.end());
  ++expected_;
  for (auto next = early_.begin(); next != early_.end() && next->first == expected_;) {
    ready_ += next->second;
    next = early_.erase(next);
    ++expected_;
  }
  if (wasEmpty) readable_.notify_all();
}

void RdtChannel::Acknowledge(uint64_t number, uint64_t expected) {
  if (number < expected) {
    SendAcknowledgement();
    owedAcknowledgements_ = 1;  // once more, since the last one may have got lost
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

void RdtChannel::SendAcknowledgement() {
  owedAcknowledgements_ = 0;
  waitsForReader_ = ready_.size() - readAt_ > kMostUnread;
  if (waitsForReader_) return;
  const rdt::Sequence last = rdt::ToSequence(expected_ == 0 ? 0 : expected_ - 1);
  Send(rdt::Make(rdt::RDT_MSG_DATA_ACK2, peerNumber_, last));
}

void RdtChannel::SendRange() {
  const rdt::Sequence last = rdt::ToSequence(expected_ == 0 ? 0 : expected_ - 1);
  Send(rdt::MakeRange(peerNumber_, last,
                      {rdt::ToSequence(range_->first), rdt::ToSequence(range_->last)}));
  range_.reset();
}

void RdtChannel::OnAcknowledged(uint64_t first, uint64_t last, bool showsLoss) {
  constexpr milliseconds kDisorder{2};  // that is no loss
  const Time now = Clock::now();
  silence_ = 0;
  if (last < firstNumber_ || outgoing_.empty()) return;
  const uint64_t end = firstNumber_ + outgoing_.size();
  first = std::clamp(first, firstNumber_, end);
  last = std::min(last, end - 1);
  // When an answer comes so soon, it is to an earlier copy; but not after a pause.
  const Time::duration soon = quietTries_ > 0 ? Time::duration::zero() : roundTrip_ / 2;
  Time sent;
  for (uint64_t number = first; number <= last; ++number) {
    Outgoing& one = outgoing_[number - firstNumber_];
    if (one.hasArrived || one.sent == Time()) continue;
    if (number == last && !one.isOutOfTurn) MeasureRoundTrip(now - one.sent);
    const bool isEarlierCopy = one.isOutOfTurn && now - one.sent < soon;
    if (!isEarlierCopy) sent = std::max(sent, one.sent);
    hasDisorder_ |= isEarlierCopy;
    one.hasArrived = true;
    one.packet.reset();
    --onTheirWay_;
    unsentBytes_ -= one.size;
    quietSince_ = now;
    quietTries_ = 0;
  }
  SendLost(showsLoss && !hasDisorder_ ? first : firstNumber_, sent - roundTrip_ / 4 - kDisorder,
           now);
  while (!outgoing_.empty() && outgoing_.front().hasArrived) {
    outgoing_.pop_front();
    ++firstNumber_;
  }
  SendNew(now);
  if (unsentBytes_ <= kMostUnsent / 2) writable_.notify_all();
  if (isClosing_ && outgoing_.empty()) changed_.notify_all();
}

// As TCP does it.
void RdtChannel::MeasureRoundTrip(Time::duration time) {
  const auto measured = std::chrono::duration_cast<microseconds>(time);
  if (roundTrip_ == microseconds(0)) {
    roundTrip_ = measured;
    variance_ = measured / 2;
    changed_.notify_all();  // the thread can look sooner
  } else {
    variance_ = (3 * variance_ + std::chrono::abs(roundTrip_ - measured)) / 4;
    roundTrip_ = (7 * roundTrip_ + measured) / 8;
  }
}

// How long nothing may arrive. It doubles each time that this didn't help.
microseconds RdtChannel::Patience() const {
  constexpr microseconds kLeastMargin{50000};
  constexpr microseconds kUnmeasured{500000};
  constexpr microseconds kLongest{1000000};
  constexpr int kMostDoubled = 5;
  const bool isMeasured = roundTrip_ != microseconds(0);
  const auto patience =
      isMeasured ? roundTrip_ + std::max(4 * variance_, kLeastMargin) : kUnmeasured;
  const auto doubled = patience * (1 << std::min(quietTries_, kMostDoubled));
  return std::min(doubled, std::max(patience, kLongest));
}

void RdtChannel::SendOutgoing(uint64_t number, Time now) {
  Outgoing& outgoing = outgoing_[number - firstNumber_];
  if (number != nextNumber_) {
    outgoing.isOutOfTurn = true;
    outOfTurn_.push_back({number, now});
  }
  if (outgoing.sent == Time() && ++onTheirWay_ == 1) {
    quietSince_ = now;
    changed_.notify_all();  // the thread looks after it
  }
  outgoing.sent = now;
  outgoing.window = window_;
  toSend_.push_back(outgoing.packet);
}

// As far as the window allows.
void RdtChannel::SendNew(Time now) {
  UpdateWindow(now, false);
  nextNumber_ = std::max(nextNumber_, firstNumber_);
  for (; nextNumber_ < firstNumber_ + outgoing_.size() && onTheirWay_ < window_; ++nextNumber_) {
    if (outgoing_[nextNumber_ - firstNumber_].sent == Time()) SendOutgoing(nextNumber_, now);
  }
}

// Others have arrived that come behind these, or were sent later.
void RdtChannel::SendLost(uint64_t before, Time sentBefore, Time now) {
  const auto sendAgain = [&](uint64_t number) {
    fullWindow_ = outgoing_[number - firstNumber_].window;
    windowStart_ = now;
    UpdateWindow(now, true);
    SendOutgoing(number, now);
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

// When nothing arrives any more, the first one is sent again. Its answer shows what else is lost.
RdtChannel::Time RdtChannel::SendLate(Time now) {
  if (onTheirWay_ == 0) return Time::max();
  if (now >= quietSince_ + Patience()) {
    SendOutgoing(firstNumber_, now);
    quietSince_ = now;
    ++quietTries_;
    if (isClosing_ && quietTries_ > kMostClosingTries) End(RDT_ER_TIMED_OUT);
  }
  return quietSince_ + Patience();
}

// Once everything has arrived, the other end hears that there is no more.
RdtChannel::Time RdtChannel::SendEnd(Time now) {
  if (!outgoing_.empty() || !written_.empty()) return Time::max();
  if (endSent_ == Time() || now >= endSent_ + Patience()) {
    if (endSent_ != Time() && ++quietTries_ > kMostClosingTries) {
      End(RDT_ER_CLOSED);
      return now;
    }
    Send(rdt::Make(rdt::RDT_MSG_FIN, peerNumber_, ~rdt::Sequence{0}));
    endSent_ = now;
  }
  return endSent_ + Patience();
}

// After a loss the window shrinks by a fifth. It grows back along a cubic curve, first to its old
// size and then beyond.
void RdtChannel::UpdateWindow(Time now, bool isNew) {
  constexpr double kGrowth = 0.4;
  constexpr milliseconds kPeriod{10};
  if (!isNew && now - windowUpdated_ < kPeriod) return;
  windowUpdated_ = now;
  const double elapsed = std::chrono::duration<double>(now - windowStart_).count();
  const double curve = kGrowth * std::pow(elapsed - std::cbrt(fullWindow_ / 2), 3);
  const double least = std::max(1.0, kSharedWindow / std::max<int>(openChannels, 1));
  window_ = std::clamp(fullWindow_ + curve, least, kLargestWindow);
}

}  // namespace uidl
