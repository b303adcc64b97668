#include "uidl/media/av_channel.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/bytes.h"

namespace uidl {

AvChannel::AvChannel(std::shared_ptr<Session> session, uint8_t channel, std::stop_token stop)
    : session_(std::move(session)),
      channel_(channel),
      stop_(std::move(stop)),
      ioCtrlPeriod_(sendInterval() / 2) {}

int AvChannel::Open() {
  if (isOpen_.exchange(true) || session_->ChannelOn(channel_, *this) == 0) return 0;
  isOpen_ = false;
  return status() != 0 ? status() : static_cast<int>(AV_ER_CHANNEL_TAKEN);
}

void AvChannel::Close() {
  isClosed_ = true;
  Wake();
  if (isOpen_.exchange(false)) session_->ChannelOff(channel_);
}

void AvChannel::Wake() {
  // Lock mutex_ once, so that a call that has just checked the status is already waiting when it is
  // notified.
  { const std::lock_guard lock(mutex_); }
  changed_.notify_all();
}

int AvChannel::status() const {
  if (isClosed_) return AV_ER_SESSION_CLOSE_BY_REMOTE;
  switch (session_->status()) {
    case kConnected:
      return 0;
    case kInvalidSession:  // this side has closed the session
      return AV_ER_SESSION_INVALID;
    case kRemoteTimeout:
      return AV_ER_REMOTE_TIMEOUT_DISCONNECT;
    case kClosedByRemote:
      break;
  }
  return AV_ER_SESSION_CLOSE_BY_REMOTE;
}

milliseconds AvChannel::sendInterval() const {
  const std::string_view mode = session_->mode();
  return milliseconds(mode == "LAN" ? 50 : mode == "RLY" ? 400 : 100);
}

int AvChannel::Send(const Outbox& out) {
  if (out.empty()) return 0;
  std::vector<std::span<const uint8_t>> messages;
  messages.reserve(out.size());
  for (const std::string& message : out) messages.push_back(base::AsBytes(message));
  const int result = session_->WriteAll(channel_, messages);
  return result < 0 && status() != 0 ? status() : result;
}

int AvChannel::SendIOCtrl(uint32_t type, std::span<const uint8_t> data,
                          Clock::time_point deadline) {
  Lock lock(mutex_);
  if (const int error = Begin(type, data); error != 0) return error;
  isSending_ = true;
  const int result = Await(lock, ioCtrl_, deadline);
  isSending_ = false;
  ioCtrl_.End();
  return result;
}

int AvChannel::BeginIOCtrl(uint32_t type, std::span<const uint8_t> data) {
  const std::lock_guard lock(mutex_);
  const int error = Begin(type, data);
  if (error == 0) SendIfDue(ioCtrl_, Clock::now());
  return error;
}

void AvChannel::FinishIOCtrl() {
  Lock lock(mutex_);
  Await(lock, ioCtrl_, kForEver);
  if (!isSending_) ioCtrl_.End();  // otherwise, SendIOCtrl is already sending a later message
}

int AvChannel::Begin(uint32_t type, std::span<const uint8_t> data) {
  if (data.size() > kLongestIOCtrl) return AV_ER_TOO_BIG;
  if (const int error = status(); error != 0) return error;
  if (isSending_ || ioCtrl_.isOpen()) return AV_ER_IOCTRL_BUSY;
  ioCtrlBegan_ = AvClock();
  ioCtrl_ = {.message = WriteIOCtrl(AV_PKT_IOCTRL, ++lastSent_, type, data),
             .period = ioCtrlPeriod_,
             .hasClock = true};
  return 0;
}

bool AvChannel::IsSendingIOCtrl() const {
  const std::lock_guard lock(mutex_);
  return ioCtrl_.isOpen();
}

void AvChannel::AbortIOCtrl() {
  {
    const std::lock_guard lock(mutex_);
    ioCtrl_.abortedWith = AV_ER_IOCTRL_ABORTED;
  }
  changed_.notify_all();
}

int AvChannel::RecvIOCtrl(IOCtrl& message, Clock::time_point deadline) {
  Lock lock(mutex_);
  changed_.wait_until(lock, stop_, deadline,
                      [this] { return !received_.empty() || status() != 0; });
  if (!received_.empty()) {
    message = std::move(received_.front());
    received_.pop_front();
    receivedBytes_ -= message.data.size() + sizeof message.type;
    return 0;
  }
  if (const int error = status(); error != 0) return error;
  return stop_.stop_requested() ? AV_ER_CLIENT_ABORTED : AV_ER_TIMED_OUT;
}

void AvChannel::SetOnIOCtrl(OnIOCtrl handler) {
  const std::lock_guard lock(mutex_);
  onIOCtrl_ = std::move(handler);
}

void AvChannel::GrowSoundSlots(size_t count) {
  const std::lock_guard lock(mutex_);
  soundSlots().Grow(count);
}

void AvChannel::Repeat() {
  const std::lock_guard lock(mutex_);
  RepeatRequests(Clock::now());
}

void AvChannel::RepeatRequests(Clock::time_point now) {
  SendIfDue(ioCtrl_, now);
}

int AvChannel::SendIfDue(Request& request, Clock::time_point now) {
  if (!request.isOpen() || now < request.next) return 0;
  request.next = now + request.period;
  if (request.hasClock) SetTag(request.message, AvClock());
  const int result = session_->Write(channel_, base::AsBytes(request.message));
  if (result >= 0) return 0;
  return status() != 0 ? status() : result;
}

int AvChannel::Await(Lock& lock, Request& request, Clock::time_point deadline) {
  while (request.isOpen()) {
    if (const int error = status(); error != 0) return error;
    if (request.abortedWith != 0) return request.abortedWith;
    if (stop_.stop_requested()) return AV_ER_CLIENT_ABORTED;
    const Clock::time_point now = Clock::now();
    const bool isSent = request.next != Clock::time_point();
    if (now >= deadline && isSent) return AV_ER_TIMED_OUT;
    if (const int error = SendIfDue(request, now); error != 0) return error;
    // Another thread may resend the request meanwhile, which changes its next time of sending.
    const Clock::time_point next = std::min(request.next, deadline);
    changed_.wait_until(lock, stop_, next, [&] {
      return !request.isOpen() || request.abortedWith != 0 || status() != 0;
    });
  }
  return 0;
}

void AvChannel::OnMessage(std::span<const uint8_t> datagram) {
  // Keep this object alive, even if the application releases it in a callback.
  const auto self = weak_from_this().lock();
  const auto message = ReadAvMessage(datagram);
  if (!message) return;
  Outbox out;
  News news;
  {
    const std::lock_guard lock(mutex_);
    news = Handle(*message, datagram, out);
    // Answer before another thread can read the message, since that thread may close the channel.
    Send(out);
  }
  changed_.notify_all();
  if (news) news();
}

// Answers a message from the peer's application, and delivers it unless it is a repetition.
AvChannel::News AvChannel::HandleIOCtrl(const AvMessage& message, std::span<const uint8_t> datagram,
                                        Outbox& out) {
  if (message.length < sizeof(uint32_t)) return nullptr;
  // Answer a repeated message as well, because the first answer may have been lost.
  out.push_back(WriteIOCtrlAnswer(datagram, AV_PKT_IOCTRL_ACK));
  if (message.number <= lastReceived_) return nullptr;
  lastReceived_ = message.number;
  const uint32_t type = message.Word(0);
  if (type < kFirstOfApplications) return HandleInnerIOCtrl(type, message);
  const auto data = message.payload.first(message.length).subspan(sizeof type);
  if (onIOCtrl_) return [handler = onIOCtrl_, type, data] { handler(type, data); };
  if (receivedBytes_ >= unreadLimit) return nullptr;
  receivedBytes_ += message.length;
  received_.push_back({type, {data.begin(), data.end()}});
  return nullptr;
}

void AvChannel::HandleIOCtrlAnswer(const AvMessage& message) {
  constexpr milliseconds kShortest{20};
  const milliseconds half = sendInterval() / 2;
  // Ignore a late answer to an earlier user of this channel, whose messages had the same numbers.
  if (message.tag != 0 && Earlier()(message.tag, ioCtrlBegan_)) return;
  const milliseconds roundTrip(message.tag == 0 ? 0 : AvClock() - message.tag);
  ioCtrlPeriod_ = roundTrip == milliseconds(0)
                      ? half
                      : std::clamp(roundTrip, kShortest, std::max(half, kShortest));
  if (message.number == lastSent_) ioCtrl_.End();
}

AvChannel::News AvChannel::HandleInnerIOCtrl(uint32_t, const AvMessage&) {
  return nullptr;
}

AV_ServerStatistics AvChannel::serverStatistics() const {
  const std::lock_guard lock(mutex_);
  return server_.records();
}

AV_ClientStatistics AvChannel::clientStatistics() const {
  const std::lock_guard lock(mutex_);
  return client_.records();
}

}  // namespace uidl
