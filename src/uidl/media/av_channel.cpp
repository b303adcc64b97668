/*
 * Carries messages between two applications over one channel of a session. Outgoing messages go
 * one at a time through ioCtrlRequest_, which is repeated until CompleteSentIOCtrl clears it.
 * Incoming datagrams enter through OnMessage, which lets the subclass handle them under mutex_,
 * sends the answers and then wakes the waiting functions through changed_. Messages from the
 * peer's application end up in the handler or, without one, in the queue that RecvIOCtrl reads.
 */
#include "uidl/media/av_channel.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/bytes.h"

namespace uidl {

// The first repeat interval is 25, 50 or 200 ms, depending on the route. responseTimeout uses
// session_, which must therefore stay declared before ioCtrlRepeatInterval_.
AvChannel::AvChannel(std::shared_ptr<Session> session, uint8_t channel, std::stop_token stop)
    : session_(std::move(session)),
      channel_(channel),
      stop_(std::move(stop)),
      ioCtrlRepeatInterval_(responseTimeout() / 2) {}

int AvChannel::StartReceiving() {
  if (isOpen_.exchange(true) || session_->TurnOnChannel(channel_, *this) == 0) return 0;
  // Without this, Close would turn off a channel that this object never got, and a later attempt
  // to start would do nothing.
  isOpen_ = false;
  return status() != 0 ? status() : static_cast<int>(AV_ER_CHANNEL_TAKEN);
}

void AvChannel::Close() {
  // Set this before waking the threads, because they check status() and would otherwise go back to
  // waiting.
  isClosed_ = true;
  WakeWaitingThreads();
  if (isOpen_.exchange(false)) session_->TurnOffChannel(channel_);
}

void AvChannel::WakeWaitingThreads() {
  // Another thread may have just checked the status and be about to wait. Lock mutex_ once, so that
  // the other thread is already waiting when it is notified.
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

milliseconds AvChannel::responseTimeout() const {
  const std::string_view mode = session_->routeName();
  return milliseconds(mode == "LAN" ? 50 : mode == "RLY" ? 400 : 100);
}

int AvChannel::Send(const Outbox& outbox) {
  if (outbox.empty()) return 0;
  std::vector<std::span<const uint8_t>> messages;
  messages.reserve(outbox.size());
  for (const std::string& message : outbox) messages.push_back(base::AsBytes(message));
  const int result = session_->WriteAll(channel_, messages);
  // If the channel or session has ended, return that reason instead of the plain write error.
  return result < 0 && status() != 0 ? status() : result;
}

int AvChannel::SendIOCtrl(uint32_t type, std::span<const uint8_t> data,
                          Clock::time_point deadline) {
  Lock lock(mutex_);
  if (const int error = PrepareIOCtrl(type, data); error != 0) return error;
  // Keeps the slot reserved after the answer has cleared the request, until this thread has locked
  // mutex_ again. Otherwise, another thread could prepare its message in between, and the Clear
  // below would delete it.
  isInSendIOCtrl_ = true;
  const int result = SendUntilAnswered(lock, ioCtrlRequest_, deadline);
  isInSendIOCtrl_ = false;
  // After a timeout or an abort the request is still pending. It must be cleared, or it would
  // block the next message with AV_ER_IOCTRL_BUSY.
  ioCtrlRequest_.Clear();
  return result;
}

int AvChannel::StartSendingIOCtrl(uint32_t type, std::span<const uint8_t> data) {
  const std::lock_guard lock(mutex_);
  const int error = PrepareIOCtrl(type, data);
  // A failed write isn't reported here. The request stays pending, so it can still be repeated.
  if (error == 0) SendRequestIfDue(ioCtrlRequest_, Clock::now());
  return error;
}

void AvChannel::WaitForIOCtrlDelivery() {
  Lock lock(mutex_);
  SendUntilAnswered(lock, ioCtrlRequest_, kNoDeadline);
  // If isInSendIOCtrl_ is true, don't clear ioCtrlRequest_: it already contains the next message,
  // which another thread is sending.
  if (!isInSendIOCtrl_) ioCtrlRequest_.Clear();
}

int AvChannel::PrepareIOCtrl(uint32_t type, std::span<const uint8_t> data) {
  if (data.size() > kMaxIOCtrlData) return AV_ER_TOO_BIG;
  if (const int error = status(); error != 0) return error;
  if (isInSendIOCtrl_ || ioCtrlRequest_.isPending()) return AV_ER_IOCTRL_BUSY;
  ioCtrlStartClock_ = GetCurrentTimestampMs();
  // Replacing the whole request also resets nextSend, which makes it due at once, and removes the
  // abortError of an earlier message.
  ioCtrlRequest_ = {.message = MakeIOCtrlMessage(AV_PKT_IOCTRL, ++lastSentNumber_, type, data),
                    .repeatInterval = ioCtrlRepeatInterval_,
                    .hasClockTag = true};
  return 0;
}

bool AvChannel::IsSendingIOCtrl() const {
  const std::lock_guard lock(mutex_);
  return ioCtrlRequest_.isPending();
}

void AvChannel::AbortSendingIOCtrl() {
  {
    const std::lock_guard lock(mutex_);
    // Set under mutex_, so that SendUntilAnswered can't miss it between its check and its wait.
    ioCtrlRequest_.abortError = AV_ER_IOCTRL_ABORTED;
  }
  changed_.notify_all();
}

int AvChannel::RecvIOCtrl(IOCtrl& message, Clock::time_point deadline) {
  Lock lock(mutex_);
  changed_.wait_until(lock, stop_, deadline,
                      [this] { return !unreadIOCtrls_.empty() || status() != 0; });
  // Look at the queue before the status, so that messages received before the channel closed can
  // still be read.
  if (!unreadIOCtrls_.empty()) {
    message = std::move(unreadIOCtrls_.front());
    unreadIOCtrls_.pop_front();
    // Must match what HandleReceivedIOCtrl added: 10 bytes of data count as 14, because the type
    // is included.
    unreadBytes_ -= message.data.size() + sizeof message.type;
    return 0;
  }
  if (const int error = status(); error != 0) return error;
  return stop_.stop_requested() ? AV_ER_CLIENT_ABORTED : AV_ER_TIMED_OUT;
}

void AvChannel::SetIOCtrlHandler(IOCtrlHandler handler) {
  const std::lock_guard lock(mutex_);
  ioCtrlHandler_ = std::move(handler);
}

void AvChannel::RaiseSoundBufferLimit(size_t frames) {
  const std::lock_guard lock(mutex_);
  soundBufferLimit().RaiseSoundFrameLimit(frames);
}

void AvChannel::RepeatUnansweredRequests() {
  const std::lock_guard lock(mutex_);
  SendDueRequests(Clock::now());
}

void AvChannel::SendDueRequests(Clock::time_point now) {
  SendRequestIfDue(ioCtrlRequest_, now);
}

int AvChannel::SendRequestIfDue(Request& request, Clock::time_point now) {
  if (!request.isPending() || now < request.nextSend) return 0;
  // Set before writing, so that a failed write also waits for a full interval before the next
  // attempt.
  request.nextSend = now + request.repeatInterval;
  // CompleteSentIOCtrl computes the round trip from the answer's tag, so a repetition must carry
  // its own time of sending.
  if (request.hasClockTag) SetTagField(request.message, GetCurrentTimestampMs());
  const int result = session_->Write(channel_, base::AsBytes(request.message));
  if (result >= 0) return 0;
  return status() != 0 ? status() : result;
}

int AvChannel::SendUntilAnswered(Lock& lock, Request& request, Clock::time_point deadline) {
  while (request.isPending()) {
    if (const int error = status(); error != 0) return error;
    if (request.abortError != 0) return request.abortError;
    if (stop_.stop_requested()) return AV_ER_CLIENT_ABORTED;
    const Clock::time_point now = Clock::now();
    const bool isSent = request.nextSend != Clock::time_point();
    // A request is sent at least once, even if the deadline has already passed.
    if (now >= deadline && isSent) return AV_ER_TIMED_OUT;
    if (const int error = SendRequestIfDue(request, now); error != 0) return error;
    // Copy the time, because another thread can change request.nextSend while this one waits.
    const Clock::time_point next = std::min(request.nextSend, deadline);
    changed_.wait_until(lock, stop_, next, [&] {
      return !request.isPending() || request.abortError != 0 || status() != 0;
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
  DeferredCall deferredCall;
  {
    const std::lock_guard lock(mutex_);
    deferredCall = HandleMessage(*message, datagram, out);
    // Send the answer while mutex_ is locked. Otherwise, another thread could read the message and
    // close the channel before the answer is sent.
    Send(out);
  }
  changed_.notify_all();
  // Must run before this function returns, because the handler's data still points into the
  // datagram. It runs without mutex_, so the handler can call this channel's functions.
  if (deferredCall) deferredCall();
}

// Answers a message from the peer's application. Passes the message to this side's application,
// unless it is a repetition.
AvChannel::DeferredCall AvChannel::HandleReceivedIOCtrl(const AvMessage& message,
                                                        std::span<const uint8_t> datagram,
                                                        Outbox& out) {
  if (message.length < sizeof(uint32_t)) return nullptr;
  // Answer repeated messages as well, because the first answer may have been lost.
  out.push_back(WriteIOCtrlAnswer(datagram, AV_PKT_IOCTRL_ACK));
  // Numbers start at 1, so 0 means that nothing was received. After message 7, another 7 is
  // answered but not passed on, and 8 is accepted.
  if (message.number <= lastReceivedNumber_) return nullptr;
  lastReceivedNumber_ = message.number;
  const uint32_t type = message.ReadPayloadWord(0);
  // Types below kFirstApplicationType are meant for the channel itself and reach neither the
  // handler nor the queue.
  if (type < kFirstApplicationType) return ExecuteInternalIOCtrl(type, message);
  const auto data = message.payload.first(message.length).subspan(sizeof type);
  if (ioCtrlHandler_) return [handler = ioCtrlHandler_, type, data] { handler(type, data); };
  if (unreadBytes_ >= maxUnreadBytes) return nullptr;
  unreadBytes_ += message.length;
  unreadIOCtrls_.push_back({type, {data.begin(), data.end()}});
  return nullptr;
}

void AvChannel::CompleteSentIOCtrl(const AvMessage& answer) {
  constexpr milliseconds kShortest{20};
  const milliseconds half = responseTimeout() / 2;
  // Ignore late answers to earlier messages. An earlier AvChannel on the same channel may have used
  // the same message numbers.
  if (answer.tag != 0 && WrappingLess()(answer.tag, ioCtrlStartClock_)) return;
  const milliseconds roundTrip(answer.tag == 0 ? 0 : GetCurrentTimestampMs() - answer.tag);
  // The next message is repeated at about the measured round trip. On the local network, where
  // half is 25 ms, a round trip of 8 ms gives 20 ms, 22 ms stays, and 40 ms gives 25 ms. Without a
  // measurable time, half is used.
  ioCtrlRepeatInterval_ = roundTrip == milliseconds(0)
                              ? half
                              : std::clamp(roundTrip, kShortest, std::max(half, kShortest));
  // An answer to another message can still update the interval, but must not end the current
  // request.
  if (answer.number == lastSentNumber_) ioCtrlRequest_.Clear();
}

// Does nothing by default. The message has already been answered when this is called.
AvChannel::DeferredCall AvChannel::ExecuteInternalIOCtrl(uint32_t, const AvMessage&) {
  return nullptr;
}

AV_ServerStatistics AvChannel::serverStatistics() const {
  // The lock keeps OnMessage from changing the counters while they are copied.
  const std::lock_guard lock(mutex_);
  return serverStatistics_.records();
}

AV_ClientStatistics AvChannel::clientStatistics() const {
  const std::lock_guard lock(mutex_);
  return clientStatistics_.records();
}

}  // namespace uidl
