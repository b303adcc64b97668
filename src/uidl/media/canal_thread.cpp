#include "uidl/media/canal_thread.h"

#include <algorithm>
#include <utility>

#include "base/thread.h"
#include "uidl/endpoint.h"

namespace uidl {

bool CanalThread::StartThread(const std::shared_ptr<CanalThread>& canal) {
  const auto run = [canal] { canal->gate_.RunIfOpen([&] { canal->RunTasksUntilStopped(); }); };
  // The thread can be detached, because Stop closes gate_, which waits until the thread has ended.
  return base::StartDetachedThread("uidl_canal", run);
}

void CanalThread::Stop() {
  mustStop_ = true;
  // If the thread is waiting in a function of the channel, this makes the function return.
  avChannel_.Close();
  WakeThread();
  if (MayCurrentThreadBlock()) gate_.CloseAndWaitForCallbacks();
}

void CanalThread::WakeThread() {
  {
    const std::lock_guard lock(mutex_);
    isWoken_ = true;
  }
  changed_.notify_all();
}

void CanalThread::RunTasksUntilStopped() {
  constexpr milliseconds kEndCheckInterval{250};
  while (!mustStop_) {
    const Clock::time_point now = Clock::now();
    Clock::time_point next = now + kEndCheckInterval;
    if (IsChannelAlive()) {
      avChannel_.RepeatUnansweredRequests();
      next = std::min(next, RunDueTasks(now));
      if (isClientLoggedIn_ && SendQueuedMessages()) next = std::min(next, now + kPollInterval);
    }
    std::unique_lock lock(mutex_);
    changed_.wait_until(lock, next, [this] { return isWoken_; });
    isWoken_ = false;
  }
}

bool CanalThread::IsChannelAlive() {
  const int end = avChannel_.status() != 0 ? avChannel_.status() : avChannel_.abortError();
  if (end == 0) return true;
  if (!mustStop_ && !std::exchange(hasReportedEnd_, true)) callbacks_.onEnd(end);
  return false;
}

int CanalThread::QueueIOCtrl(uint32_t type, std::span<const uint8_t> data,
                             DeliveryHandler onDelivered) {
  if (data.size() > kMaxIOCtrlData) return AV_ER_TOO_BIG;
  {
    const std::lock_guard lock(mutex_);
    if (messageBytes_ >= messageLimit_ || data.size() >= messageLimit_) return AV_ER_TOO_BIG;
    messageBytes_ += data.size() + sizeof type;
    messages_.push_back({type, {data.begin(), data.end()}, std::move(onDelivered)});
  }
  WakeThread();
  return 0;
}

void CanalThread::SetIOCtrlQueueLimit(size_t bytes) {
  const std::lock_guard lock(mutex_);
  messageLimit_ = bytes;
}

// Sends one message at a time. The next message follows when the peer has received the previous
// one.
bool CanalThread::SendQueuedMessages() {
  std::unique_lock lock(mutex_);
  while (!messages_.empty()) {
    if (isSending_ && avChannel_.IsSendingIOCtrl()) return true;
    if (!isSending_) {
      const Message& message = messages_.front();
      const int error = avChannel_.StartSendingIOCtrl(message.type, message.data);
      // The application is currently sending a message with avSendIOCtrl. Try again later.
      if (error == AV_ER_IOCTRL_BUSY) return true;
      isSending_ = error == 0;
      if (isSending_) continue;
    }
    const Message sent = std::move(messages_.front());
    messages_.pop_front();
    messageBytes_ -= sent.data.size() + sizeof sent.type;
    if (!std::exchange(isSending_, false) || !sent.onDelivered) continue;
    lock.unlock();
    sent.onDelivered();
    lock.lock();
  }
  return false;
}

}  // namespace uidl
