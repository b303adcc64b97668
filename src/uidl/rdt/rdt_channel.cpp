#include "uidl/rdt/rdt_channel.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "base/thread.h"
#include "rdt.h"
#include "uidl.h"
#include "uidl/kit.h"

namespace uidl {
namespace {

constexpr milliseconds kLook{10};        // how often Open checks whether it must stop
constexpr size_t kMostUnsent = 1 << 20;  // above this, writes wait

}  // namespace

RdtChannel::RdtChannel(std::shared_ptr<Session> session, uint8_t channel, const Options& options)
    : session_(std::move(session)),
      channel_(channel),
      packetData_(options.packetData),
      end_(options, Clock::now()) {
  onError_ = session_->ChannelOn(channel, *this);
  if (onError_ == 0 && !base::StartThread(thread_, "rdt_send", [this] { Run(); })) {
    session_->ChannelOff(channel_);
    onError_ = RDT_ER_NO_THREAD;
  }
}

RdtChannel::~RdtChannel() {
  if (onError_ != 0) return;
  Abort();
  thread_.join();
}

int RdtChannel::Open(milliseconds limit, const std::atomic<bool>& stop) {
  if (onError_ != 0) return onError_;
  const auto deadline = limit > milliseconds(0) ? Clock::now() + limit : Clock::time_point::max();
  std::unique_lock lock(mutex_);
  while (!end_.isOpen() && end_.reason() == 0) {
    if (stop || Clock::now() >= deadline) return RDT_ER_TIMED_OUT;
    changed_.wait_until(lock, std::min<Clock::time_point>(deadline, Clock::now() + kLook));
  }
  // Return 0 even if the open stream has already ended, because there may still be data to read.
  return end_.isOpen() ? 0 : end_.reason();
}

void RdtChannel::StopOpening() {
  std::unique_lock lock(mutex_);
  end_.StopOpening();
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
  readable_.wait_for(lock, limit, [&] { return end_.receiver().canRead() || end_.reason() != 0; });
  const int reason = end_.reason();
  if (reason == RDT_ER_ABORTED || reason == RDT_ER_ABORTED_BY_REMOTE) return reason;
  if (!end_.receiver().canRead()) return reason != 0 ? reason : RDT_ER_TIMED_OUT;
  const size_t length = end_.Read(room);
  SendPackets(lock);
  return static_cast<int>(length);
}

int RdtChannel::Write(std::string_view bytes, bool isSentNow) {
  const int length = static_cast<int>(bytes.size());
  const bool mayWait = MayWait();
  std::unique_lock lock(mutex_);
  rdt::Sender& sender = end_.sender();
  const auto isFull = [&] { return sendBuffer_ == -1 && sender.unsent() > kMostUnsent; };
  if (const int error = end_.WriteError(); error != 0) return error;
  if (sendBuffer_ > 0 && sender.unsent() + bytes.size() > static_cast<size_t>(sendBuffer_)) {
    return RDT_ER_SEND_BUFFER_FULL;
  }
  if (!mayWait && isFull()) return UIDL_ER_STOPPED;
  while (!bytes.empty()) {
    writable_.wait(lock, [&] { return !mayWait || !isFull() || end_.WriteError() != 0; });
    if (const int error = end_.WriteError(); error != 0) return error;
    // Write the data in parts, so that the first packets are sent before all of the data is copied.
    constexpr size_t kAtOnce = 32;
    const size_t taken = std::min(bytes.size(), kAtOnce * packetData_);
    sender.Write(bytes.substr(0, taken), Clock::now());
    bytes.remove_prefix(taken);
    if (isSentNow && bytes.empty()) sender.Flush(Clock::now());
    SendPackets(lock);
    lock.lock();
  }
  return length;
}

int RdtChannel::Flush() {
  std::unique_lock lock(mutex_);
  if (const int error = end_.WriteError(); error != 0) return error;
  end_.sender().Flush(Clock::now());
  SendPackets(lock);
  return 0;
}

int RdtChannel::WriteUrgent(std::string_view bytes) {
  if (bytes.size() > packetData_) return RDT_ER_INVALID_ARGUMENT;
  std::unique_lock lock(mutex_);
  if (const int error = end_.WriteError(); error != 0) return error;
  end_.sender().WriteUrgent(bytes, Clock::now());
  SendPackets(lock);
  return 0;
}

int RdtChannel::Close() {
  std::unique_lock lock(mutex_);
  if (end_.isOpen() && end_.reason() == 0) {
    end_.Close(Clock::now());
    SendPackets(lock);
    lock.lock();
    changed_.wait(lock, [&] { return end_.reason() != 0; });
  }
  end_.End(RDT_ER_CLOSED);
  const int result = end_.CloseResult();
  SendPackets(lock);
  LeaveChannel();
  return result;
}

int RdtChannel::Abort() {
  std::unique_lock lock(mutex_);
  end_.Abort();
  const int reason = end_.reason();
  SendPackets(lock);
  LeaveChannel();
  return reason == RDT_ER_ABORTED_BY_REMOTE ? reason : 0;
}

void RdtChannel::LeaveChannel() {
  if (hasLeft_.exchange(true)) return;
  { const std::lock_guard inOrder(sending_); }  // wait for a thread that sends the last packets
  session_->ChannelOff(channel_);
}

int RdtChannel::SetSendBuffer(int bytes) {
  const std::lock_guard lock(mutex_);
  if (end_.reason() != 0) return end_.reason();
  sendBuffer_ = bytes;
  return 0;
}

int RdtChannel::SetHeldAcknowledgements(uint32_t packets) {
  const std::lock_guard lock(mutex_);
  if (end_.reason() != 0) return RDT_ER_CLOSED;
  end_.receiver().HoldAcknowledgements(packets);
  return 0;
}

RdtChannel::Status RdtChannel::status() {
  const std::lock_guard lock(mutex_);
  return {end_.silence(), end_.sender().unsent(), end_.receiver().unread(),
          static_cast<uint16_t>(end_.sender().window())};
}

bool RdtChannel::hasEnded() {
  const std::lock_guard lock(mutex_);
  return end_.reason() != 0;
}

bool RdtChannel::hasDelivered() {
  const std::lock_guard lock(mutex_);
  return end_.sender().hasDelivered();
}

uint8_t RdtChannel::peerNumber() {
  const std::lock_guard lock(mutex_);
  return end_.outbox().peerNumber;
}

void RdtChannel::WakeOthers() {
  const bool isOver = end_.reason() != 0;
  if (isOver || end_.receiver().canRead()) readable_.notify_all();
  if (end_.WriteError() != 0 || end_.sender().unsent() <= kMostUnsent / 2) writable_.notify_all();
  if (isOver || end_.due() < wakeUp_) changed_.notify_all();
}

void RdtChannel::SendPackets(std::unique_lock<std::mutex>& lock) {
  WakeOthers();
  const bool isNothing = end_.outbox().packets.empty();
  lock.unlock();
  if (isNothing) return;
  const std::lock_guard inOrder(sending_);
  lock.lock();
  const std::vector<rdt::Packet> packets = std::exchange(end_.outbox().packets, {});
  lock.unlock();
  if (packets.empty()) return;
  std::vector<std::span<const uint8_t>> messages;
  for (const rdt::Packet& packet : packets) messages.push_back(base::AsBytes(*packet));
  const int result = session_->WriteAll(channel_, messages);
  if (result < 0) OnEnd(static_cast<SessionStatus>(result));
}

void RdtChannel::Run() {
  std::unique_lock lock(mutex_);
  while (end_.reason() == 0) {
    end_.Work(Clock::now());
    if (!end_.outbox().packets.empty()) {
      SendPackets(lock);
      lock.lock();
      continue;
    }
    wakeUp_ = end_.due();
    changed_.wait_until(lock, wakeUp_);
    wakeUp_ = {};
  }
  SendPackets(lock);
}

void RdtChannel::OnEnd(SessionStatus status) {
  const std::lock_guard lock(mutex_);
  end_.End(status);
  end_.outbox().packets.clear();
  WakeOthers();
}

void RdtChannel::OnMessage(std::span<const uint8_t> bytes) {
  const auto message = rdt::Read(bytes);
  if (!message) return;
  std::unique_lock lock(mutex_);
  const bool wasOpen = end_.isOpen();
  end_.OnMessage(*message, Clock::now());
  if (!wasOpen && end_.isOpen()) changed_.notify_all();
  // Data packets arrive many at a time. The channel's thread sends their acknowledgements together.
  const bool canWait = message->type == rdt::RDT_MSG_DATA && end_.reason() == 0;
  if (!canWait) return SendPackets(lock);
  WakeOthers();
  if (!end_.outbox().packets.empty()) changed_.notify_all();
}

}  // namespace uidl
