#include "uidl/rdt/rdt_channel.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/bytes.h"
#include "uidl/kit.h"

namespace uidl {
namespace {

using rdt::Range;
using rdt::Sequence;
using std::chrono::microseconds;
using std::chrono::seconds;

constexpr milliseconds kOpeningHeartbeat{100};
constexpr seconds kHeartbeat{1};
constexpr seconds kMostSilence{120};
constexpr milliseconds kPause{50};  // after which what is owed is acknowledged
constexpr milliseconds kLook{50};   // how soon a stop is noticed

constexpr double kFirstWindow = 1000;
constexpr double kLargestWindow = 65000;
constexpr double kSharedWindow = 80;  // at least so many may be on their way, over all channels
constexpr seconds kSoonestAgain{3};
constexpr seconds kLatestAgain{15};

constexpr size_t kMostUnsent = 1024;     // packets
constexpr size_t kMostUnread = 4 << 20;  // bytes
constexpr size_t kMostEarly = 4096;      // packets

std::atomic<int> openChannels = 0;

uint8_t NewNumber() {
  static std::atomic<uint32_t> count = 0;
  return count++ % 254 + 1;
}

}  // namespace

RdtChannel::RdtChannel(std::shared_ptr<Session> session, uint8_t channel)
    : session_(std::move(session)),
      channel_(channel),
      number_(NewNumber()),
      heard_(Clock::now()),
      window_(kFirstWindow),
      fullWindow_(kFirstWindow),
      windowStart_(heard_),
      sendAgainAfter_(kSoonestAgain) {
  ++openChannels;
  isOn_ = session_->ChannelOn(channel, *this) == 0;
  if (!isOn_) return;
  thread_ = std::thread(&RdtChannel::Run, this);
}

RdtChannel::~RdtChannel() {
  --openChannels;
  if (!isOn_) return;
  Abort();
  session_->ChannelOff(channel_);
  thread_.join();
}

bool RdtChannel::WaitUntilOpen(milliseconds limit, const std::atomic<bool>& stop) {
  const auto deadline = Clock::now() + limit;
  if (!isOn_) return false;
  std::unique_lock lock(mutex_);
  while (!isOpen_ && !hasEnded_ && !stop && Clock::now() < deadline) {
    changed_.wait_until(lock, std::min(deadline, Clock::now() + kLook));
  }
  return isOpen_ && !hasEnded_;
}

bool RdtChannel::Read(std::span<uint8_t> room) {
  std::unique_lock lock(mutex_);
  while (!room.empty()) {
    readable_.wait(lock, [&] { return readAt_ < ready_.size() || hasEnded_; });
    if (isAborted_ || readAt_ == ready_.size()) return false;
    const size_t length = ready_.copy(reinterpret_cast<char*>(room.data()), room.size(), readAt_);
    room = room.subspan(length);
    readAt_ += length;
    if (readAt_ < ready_.size() / 2) continue;
    ready_.erase(0, readAt_);
    readAt_ = 0;
  }
  return true;
}

bool RdtChannel::Write(std::string_view bytes) {
  std::unique_lock lock(mutex_);
  while (!bytes.empty()) {
    changed_.wait(lock, [&] { return outgoing_.size() < kMostUnsent || hasEnded_; });
    if (hasEnded_ || !isOpen_) return false;
    const std::string_view data = bytes.substr(0, rdt::kMostData);
    outgoing_.push_back(
        {nextSequence_, rdt::Make(rdt::RDT_MSG_DATA, deviceNumber_, nextSequence_, data)});
    nextSequence_ = rdt::Next(nextSequence_);
    bytes.remove_prefix(data.size());
    SendOutgoing(Clock::now());
  }
  changed_.notify_all();  // the thread has to look after them now
  return true;
}

void RdtChannel::Abort() {
  const std::lock_guard lock(mutex_);
  if (!std::exchange(isAborted_, true) && !hasEnded_) SendNotice(rdt::RDT_MSG_ABORT);
  End();
}

void RdtChannel::End() {
  if (!std::exchange(hasEnded_, true)) SendNotice(rdt::RDT_MSG_QUIT);
  changed_.notify_all();
  readable_.notify_all();
}

void RdtChannel::Run() {
  base::NameThread("rdt_send");
  std::unique_lock lock(mutex_);
  Time nextHeartbeat = Clock::now();
  while (!hasEnded_) {
    const Time now = Clock::now();
    if (now >= nextHeartbeat) {
      Send(rdt::Make(rdt::RDT_MSG_HEARTBIT, number_));
      nextHeartbeat = now + (isOpen_ ? kHeartbeat : kOpeningHeartbeat);
    }
    if (now - heard_ > kMostSilence && !KeepsSilentDevices()) return End();
    Time next = std::min(nextHeartbeat, SendOutgoing(now));
    if (owesAcknowledgement_ || range_) {
      const Time pause = heard_ + kPause;
      if (now < pause) {
        next = std::min(next, pause);
      } else {
        if (owesAcknowledgement_) SendAcknowledgement();
        if (range_) SendRange();
      }
    }
    changed_.wait_until(lock, next);
  }
}

void RdtChannel::OnEnd(SessionStatus) {
  const std::lock_guard lock(mutex_);
  End();
}

void RdtChannel::OnMessage(std::span<const uint8_t> bytes) {
  const auto message = rdt::Read(bytes);
  if (!message) return;
  const std::lock_guard lock(mutex_);
  const bool isForThis = message->type == rdt::RDT_MSG_HEARTBIT || message->channelNumber == 0 ||
                         message->channelNumber == number_;
  if (isForThis && !hasEnded_) Handle(*message);
}

void RdtChannel::Handle(const rdt::Message& message) {
  switch (message.type) {
    case rdt::RDT_MSG_HEARTBIT:
      return OnHeartbeat(message);
    case rdt::RDT_MSG_HEARTBIT_ACK:
      heard_ = Clock::now();
      isAnswered_ = true;
      isOpen_ = deviceNumber_ != 0;
      return changed_.notify_all();
    case rdt::RDT_MSG_DATA:
    case rdt::RDT_MSG_URGENT_DATA:
      return OnData(message);
    case rdt::RDT_MSG_DATA_ACK:
    case rdt::RDT_MSG_URGENT_DATA_ACK:
      return OnAcknowledged({message.sequence, message.sequence},
                            message.type == rdt::RDT_MSG_DATA_ACK);
    case rdt::RDT_MSG_DATA_ACK2:
      return OnAcknowledged({0, message.sequence}, false);
    case rdt::RDT_MSG_DATA_SACK2:
      for (const Range& range : rdt::ReadRanges(message)) OnAcknowledged(range, true);
      return;
    case rdt::RDT_MSG_FIN:
      if (!isOpen_) return;
      Send(rdt::Make(rdt::RDT_MSG_FIN_ACK, deviceNumber_, message.sequence));
      return End();
    case rdt::RDT_MSG_ABORT:
      Send(rdt::Make(rdt::RDT_MSG_ABORT_ACK, deviceNumber_, message.sequence));
      isAborted_ = true;
      return End();
    case rdt::RDT_MSG_QUIT:
    case rdt::RDT_MSG_FIN_ACK:
    case rdt::RDT_MSG_ABORT_ACK:
    case rdt::RDT_MSG_CREATE_EXIT:
      return End();
  }
}

void RdtChannel::OnHeartbeat(const rdt::Message& message) {
  if (deviceNumber_ != 0 && message.channelNumber != deviceNumber_) return;  // of an earlier end
  heard_ = Clock::now();
  deviceNumber_ = message.channelNumber;
  deviceVersion_ = message.version;
  Send(rdt::Make(rdt::RDT_MSG_HEARTBIT_ACK, message.channelNumber, message.sequence));
  if (isOpen_ || !isAnswered_) return;
  isOpen_ = true;
  changed_.notify_all();
}

// What there is no room for isn't acknowledged, so that it comes again.
void RdtChannel::OnData(const rdt::Message& message) {
  constexpr uint8_t kVersionWithRanges = 5;
  heard_ = Clock::now();
  if (ready_.size() - readAt_ > kMostUnread) return;
  if (early_.size() > kMostEarly && message.sequence != expected_) return;
  const Sequence expected = expected_;
  Store(message);
  if (message.type == rdt::RDT_MSG_URGENT_DATA || deviceVersion_ < kVersionWithRanges) {
    const auto answer = static_cast<rdt::MsgType>(message.type | 0x40);
    Send(rdt::Make(answer, deviceNumber_, message.sequence));
  } else {
    Acknowledge(message.sequence, expected);
    if (owesAcknowledgement_ || range_) changed_.notify_all();
  }
}

void RdtChannel::Store(const rdt::Message& message) {
  if (message.sequence < expected_) return;
  early_.try_emplace(message.sequence, message.data.begin(), message.data.end());
  while (!early_.empty() && early_.begin()->first == expected_) {
    ready_ += early_.begin()->second;
    early_.erase(early_.begin());
    lastInOrder_ = expected_;
    expected_ = rdt::Next(expected_);
  }
  readable_.notify_all();
}

void RdtChannel::Acknowledge(Sequence sequence, Sequence expected) {
  if (sequence < expected) {
    SendAcknowledgement();
    owesAcknowledgement_ = true;  // once more, since the last one may have got lost
  } else if (sequence == expected) {
    if (range_ && lastInOrder_ >= range_->last) range_.reset();
    if (range_) SendRange();
    SendAcknowledgement();
  } else {
    if (owesAcknowledgement_) SendAcknowledgement();
    const bool isNext = range_ && sequence == rdt::Next(range_->last);
    if (isNext) range_->last = sequence;
    if (range_) SendRange();
    if (!isNext) range_ = {sequence, sequence};
  }
}

void RdtChannel::SendAcknowledgement() {
  Send(rdt::Make(rdt::RDT_MSG_DATA_ACK2, deviceNumber_, lastInOrder_));
  owesAcknowledgement_ = false;
}

void RdtChannel::SendRange() {
  Send(rdt::MakeRange(deviceNumber_, lastInOrder_, *range_));
  range_.reset();
}

// What was sent before a range that has come, and hasn't come itself, is lost.
void RdtChannel::OnAcknowledged(const Range& range, bool showsLoss) {
  const Time now = heard_ = Clock::now();
  for (auto one = outgoing_.begin(); one != outgoing_.end() && one->sequence <= range.last;) {
    if (one->sequence < range.first) {
      if (showsLoss && one->state == Outgoing::kInTime) one->state = Outgoing::kLost;
      ++one;
    } else {
      if (one->sequence == range.last) MeasureRoundTrip(*one, now);
      one = outgoing_.erase(one);
    }
  }
  SendOutgoing(now);
  changed_.notify_all();
}

// As TCP does it.
void RdtChannel::MeasureRoundTrip(const Outgoing& outgoing, Time now) {
  constexpr milliseconds kLeastMargin{500};
  if (!outgoing.sent) return;
  const auto measured = std::chrono::duration_cast<microseconds>(now - *outgoing.sent);
  if (roundTrip_ == microseconds(0)) {
    roundTrip_ = measured;
    variance_ = measured / 2;
  } else {
    variance_ = (3 * variance_ + std::chrono::abs(roundTrip_ - measured)) / 4;
    roundTrip_ = (7 * roundTrip_ + measured) / 8;
  }
  sendAgainAfter_ =
      std::clamp<microseconds>(roundTrip_ + std::max<microseconds>(4 * variance_, kLeastMargin),
                               kSoonestAgain, kLatestAgain);
}

// Sends what is new, lost or late, as far as the window allows. Answers when more will be late.
RdtChannel::Time RdtChannel::SendOutgoing(Time now) {
  Time next = Time::max();
  UpdateWindow(now);
  for (size_t i = 0; i < outgoing_.size() && i < window_; ++i) {
    Outgoing& one = outgoing_[i];
    const bool isLost = one.state == Outgoing::kLost;
    if (one.sent && !isLost && now < *one.sent + sendAgainAfter_) {
      next = std::min(next, *one.sent + sendAgainAfter_);
      continue;
    }
    if (one.sent) {
      fullWindow_ = one.window;
      windowStart_ = now;
      UpdateWindow(now);
    }
    if (isLost) one.state = Outgoing::kSentAgain;
    one.sent = now;
    one.window = window_;
    Send(one.packet);
    next = std::min(next, now + sendAgainAfter_);
  }
  return next;
}

// After a loss the window shrinks by a fifth. It grows back along a cubic curve, first to its old
// size and then beyond.
void RdtChannel::UpdateWindow(Time now) {
  constexpr double kGrowth = 0.4;
  const double elapsed = std::chrono::duration<double>(now - windowStart_).count();
  const double curve = kGrowth * std::pow(elapsed - std::cbrt(fullWindow_ / 2), 3);
  const double least = std::max(1.0, kSharedWindow / std::max<int>(openChannels, 1));
  window_ = std::clamp(fullWindow_ + curve, least, kLargestWindow);
}

void RdtChannel::Send(const std::string& packet) {
  session_->Write(channel_, base::AsBytes(packet));
}

}  // namespace uidl
