#include "uidl/rdt/rdt_channel.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "base/thread.h"
#include "rdt.h"
#include "uidl.h"
#include "uidl/endpoint.h"

namespace uidl {
namespace {

constexpr milliseconds kStopCheckInterval{10};  // how often Open checks whether it must stop
// While more bytes than this are unacknowledged, Write waits.
constexpr size_t kMaxUnacknowledgedBytes = 1 << 20;

}  // namespace

RdtChannel::RdtChannel(std::shared_ptr<Session> session, uint8_t channel, const Options& options)
    : session_(std::move(session)),
      channel_(channel),
      packetDataSize_(options.packetDataSize),
      stream_(options, Clock::now()) {
  startError_ = session_->TurnOnChannel(channel, *this);
  if (startError_ == 0 &&
      !base::StartThread(thread_, "rdt_send", [this] { SendPacketsUntilStopped(); })) {
    session_->TurnOffChannel(channel_);
    startError_ = RDT_ER_NO_THREAD;
  }
}

RdtChannel::~RdtChannel() {
  if (startError_ != 0) return;
  AbortStream();
  thread_.join();
}

int RdtChannel::Open(milliseconds timeout, const std::atomic<bool>& stop) {
  if (startError_ != 0) return startError_;
  const auto deadline =
      timeout > milliseconds(0) ? Clock::now() + timeout : Clock::time_point::max();
  std::unique_lock lock(mutex_);
  while (!stream_.isOpen() && stream_.endReason() == 0) {
    if (stop || Clock::now() >= deadline) return RDT_ER_TIMED_OUT;
    changed_.wait_until(lock,
                        std::min<Clock::time_point>(deadline, Clock::now() + kStopCheckInterval));
  }
  // isOpen() stays true if the stream was opened and has already ended. Return 0 in this case, too,
  // because there may be data to read.
  return stream_.isOpen() ? 0 : stream_.endReason();
}

void RdtChannel::StopOpeningStream() {
  std::unique_lock lock(mutex_);
  stream_.StopOpeningStream();
  SendPacketsAfterUnlocking(lock);
}

bool RdtChannel::ReadFully(std::span<uint8_t> buffer) {
  while (!buffer.empty()) {
    constexpr std::chrono::hours kLongest{1};
    const int length = ReadSome(buffer, kLongest);
    if (length == RDT_ER_TIMED_OUT) continue;
    if (length < 0) return false;
    buffer = buffer.subspan(length);
  }
  return true;
}

int RdtChannel::ReadSome(std::span<uint8_t> buffer, milliseconds timeout) {
  std::unique_lock lock(mutex_);
  readable_.wait_for(lock, timeout, [&] {
    return stream_.receiver().hasDataToRead() || stream_.endReason() != 0;
  });
  const int reason = stream_.endReason();
  if (reason == RDT_ER_ABORTED || reason == RDT_ER_ABORTED_BY_REMOTE) return reason;
  if (!stream_.receiver().hasDataToRead()) return reason != 0 ? reason : RDT_ER_TIMED_OUT;
  const size_t length = stream_.Read(buffer);
  SendPacketsAfterUnlocking(lock);
  return static_cast<int>(length);
}

int RdtChannel::Write(std::string_view bytes, bool flush) {
  const int length = static_cast<int>(bytes.size());
  const bool mayWait = MayCurrentThreadBlock();
  std::unique_lock lock(mutex_);
  rdt::Sender& sender = stream_.sender();
  const auto isFull = [&] {
    return sendBufferSize_ == -1 && sender.unacknowledgedBytes() > kMaxUnacknowledgedBytes;
  };
  if (const int error = stream_.GetWriteError(); error != 0) return error;
  if (sendBufferSize_ > 0 &&
      sender.unacknowledgedBytes() + bytes.size() > static_cast<size_t>(sendBufferSize_)) {
    return RDT_ER_SEND_BUFFER_FULL;
  }
  if (!mayWait && isFull()) return UIDL_ER_STOPPED;
  while (!bytes.empty()) {
    writable_.wait(lock, [&] { return !mayWait || !isFull() || stream_.GetWriteError() != 0; });
    if (const int error = stream_.GetWriteError(); error != 0) return error;
    // Write the data in parts, so that the first packets are sent before all of the data is copied.
    constexpr size_t kAtOnce = 32;
    const size_t taken = std::min(bytes.size(), kAtOnce * packetDataSize_);
    sender.Write(bytes.substr(0, taken), Clock::now());
    bytes.remove_prefix(taken);
    if (flush && bytes.empty()) sender.Flush(Clock::now());
    SendPacketsAfterUnlocking(lock);
    lock.lock();
  }
  return length;
}

int RdtChannel::Flush() {
  std::unique_lock lock(mutex_);
  if (const int error = stream_.GetWriteError(); error != 0) return error;
  stream_.sender().Flush(Clock::now());
  SendPacketsAfterUnlocking(lock);
  return 0;
}

int RdtChannel::WriteUrgent(std::string_view bytes) {
  if (bytes.size() > packetDataSize_) return RDT_ER_INVALID_ARGUMENT;
  std::unique_lock lock(mutex_);
  if (const int error = stream_.GetWriteError(); error != 0) return error;
  stream_.sender().WriteUrgent(bytes, Clock::now());
  SendPacketsAfterUnlocking(lock);
  return 0;
}

int RdtChannel::Close() {
  std::unique_lock lock(mutex_);
  if (stream_.isOpen() && stream_.endReason() == 0) {
    stream_.Close(Clock::now());
    SendPacketsAfterUnlocking(lock);
    lock.lock();
    changed_.wait(lock, [&] { return stream_.endReason() != 0; });
  }
  stream_.EndStream(RDT_ER_CLOSED);
  const int result = stream_.GetDeliveryError();
  SendPacketsAfterUnlocking(lock);
  ReleaseChannel();
  return result;
}

int RdtChannel::AbortStream() {
  std::unique_lock lock(mutex_);
  stream_.AbortStream();
  const int reason = stream_.endReason();
  SendPacketsAfterUnlocking(lock);
  ReleaseChannel();
  return reason == RDT_ER_ABORTED_BY_REMOTE ? reason : 0;
}

void RdtChannel::ReleaseChannel() {
  if (hasReleasedChannel_.exchange(true)) return;
  // Another thread may still be sending the last packets. Wait for it.
  { const std::lock_guard inOrder(sendMutex_); }
  session_->TurnOffChannel(channel_);
}

int RdtChannel::SetSendBufferSize(int bytes) {
  const std::lock_guard lock(mutex_);
  if (stream_.endReason() != 0) return stream_.endReason();
  sendBufferSize_ = bytes;
  return 0;
}

int RdtChannel::SetMaxPendingAcknowledgements(uint32_t packets) {
  const std::lock_guard lock(mutex_);
  if (stream_.endReason() != 0) return RDT_ER_CLOSED;
  stream_.receiver().SetMaxPendingAcknowledgements(packets);
  return 0;
}

RdtChannel::Status RdtChannel::status() {
  const std::lock_guard lock(mutex_);
  return {stream_.missedHeartbeats(), stream_.sender().unacknowledgedBytes(),
          stream_.receiver().unreadBytes(),
          static_cast<uint16_t>(stream_.sender().congestionWindow())};
}

bool RdtChannel::hasEnded() {
  const std::lock_guard lock(mutex_);
  return stream_.endReason() != 0;
}

bool RdtChannel::hasDeliveredAllData() {
  const std::lock_guard lock(mutex_);
  return stream_.sender().hasDeliveredAllData();
}

uint8_t RdtChannel::peerStreamNumber() {
  const std::lock_guard lock(mutex_);
  return stream_.outbox().peerStreamNumber;
}

void RdtChannel::WakeWaitingThreads() {
  const bool isOver = stream_.endReason() != 0;
  if (isOver || stream_.receiver().hasDataToRead()) readable_.notify_all();
  if (stream_.GetWriteError() != 0 ||
      stream_.sender().unacknowledgedBytes() <= kMaxUnacknowledgedBytes / 2)
    writable_.notify_all();
  if (isOver || stream_.nextDueTime() < wakeUpTime_) changed_.notify_all();
}

void RdtChannel::SendPacketsAfterUnlocking(std::unique_lock<std::mutex>& lock) {
  WakeWaitingThreads();
  const bool isOutboxEmpty = stream_.outbox().packets.empty();
  lock.unlock();
  if (isOutboxEmpty) return;
  const std::lock_guard inOrder(sendMutex_);
  lock.lock();
  const std::vector<rdt::Packet> packets = std::exchange(stream_.outbox().packets, {});
  lock.unlock();
  if (packets.empty()) return;
  std::vector<std::span<const uint8_t>> messages;
  for (const rdt::Packet& packet : packets) messages.push_back(base::AsBytes(*packet));
  const int result = session_->WriteAll(channel_, messages);
  if (result < 0) OnSessionEnd(static_cast<SessionStatus>(result));
}

void RdtChannel::SendPacketsUntilStopped() {
  std::unique_lock lock(mutex_);
  while (stream_.endReason() == 0) {
    stream_.SendDuePackets(Clock::now());
    if (!stream_.outbox().packets.empty()) {
      SendPacketsAfterUnlocking(lock);
      lock.lock();
      continue;
    }
    wakeUpTime_ = stream_.nextDueTime();
    changed_.wait_until(lock, wakeUpTime_);
    wakeUpTime_ = {};
  }
  SendPacketsAfterUnlocking(lock);
}

void RdtChannel::OnSessionEnd(SessionStatus status) {
  const std::lock_guard lock(mutex_);
  stream_.EndStream(status);
  stream_.outbox().packets.clear();
  WakeWaitingThreads();
}

void RdtChannel::OnMessage(std::span<const uint8_t> bytes) {
  const auto message = rdt::ReadMessage(bytes);
  if (!message) return;
  std::unique_lock lock(mutex_);
  const bool wasOpen = stream_.isOpen();
  stream_.OnMessage(*message, Clock::now());
  if (!wasOpen && stream_.isOpen()) changed_.notify_all();
  // Many data packets arrive in quick succession. thread_ sends the acknowledgements for all of
  // them together, so don't send them here.
  const bool canWait = message->type == rdt::RDT_MSG_DATA && stream_.endReason() == 0;
  if (!canWait) return SendPacketsAfterUnlocking(lock);
  WakeWaitingThreads();
  if (!stream_.outbox().packets.empty()) changed_.notify_all();
}

}  // namespace uidl
