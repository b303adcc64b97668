#include "device_link/api/callback_thread.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/gate.h"
#include "base/thread.h"

namespace device_link {
namespace {

constexpr size_t kMaxSpareBuffers = 4;
constexpr size_t kMaxSpareBufferSize = 256 << 10;
constexpr size_t kCallbackOverhead = 256;  // approximate size of a queued callback without its data

}  // namespace

void CallbackThread::Post(std::span<const uint8_t> data, std::function<void(Data)> callback) {
  constexpr size_t kMaxQueuedBytes = 64 << 10;  // less than a second of video
  constexpr size_t kMaxQueuedBytesDuringRequests = 64 << 20;
  // Post waits at most this long for a slow callback. Then it adds the data even if the queue is
  // full, because the calling thread also has to send keep-alive messages to the device.
  constexpr std::chrono::seconds kMaxWait{2};
  constexpr base::milliseconds kShortRequest{20};
  Callback added{{}, std::move(callback)};
  std::unique_lock lock(mutex_);
  // Waits until the queue has space. While the application waits for the device's answer to a
  // request, the queue may become much longer, because only the calling thread can receive this
  // answer. Short requests don't change the limit, because a long queue delays the video.
  const auto waitForSpace = [&] {
    const auto deadline = base::Clock::now() + kMaxWait;
    while (isRunningCallback_ && queuedBytes_ >= kMaxQueuedBytes && !closed_) {
      const bool hasPendingRequests = pendingRequests_.use_count() > 1;
      const auto end =
          hasPendingRequests ? std::min(deadline, requestsPendingSince_ + kShortRequest) : deadline;
      if (base::Clock::now() >= end) break;
      queueChanged_.wait_until(lock, end);
    }
    queueChanged_.wait(lock,
                       [this] { return queuedBytes_ < kMaxQueuedBytesDuringRequests || closed_; });
  };
  // The calling thread may itself be inside a callback that a gate protects. WaitFromCallback
  // prevents a deadlock if the application closes this gate in the callback that Post is waiting
  // for.
  if (queuedBytes_ >= kMaxQueuedBytes && !closed_)
    base::Gate::WaitFromCallback(thread_.get_id(), waitForSpace);
  if (closed_) return;
  const bool hasThread =
      thread_.joinable() || base::StartThread(thread_, "callbacks", [this] { RunCallbacks(); });
  if (!spareBuffers_.empty()) {
    added.data.swap(spareBuffers_.back());
    spareBuffers_.pop_back();
  }
  lock.unlock();
  added.data.assign(data.begin(), data.end());
  if (!hasThread) return added.run(added.data);  // the thread couldn't be started
  lock.lock();
  queuedBytes_ += data.size() + kCallbackOverhead;
  queue_.push_back(std::move(added));
  lock.unlock();
  callbackAdded_.notify_one();
}

std::shared_ptr<void> CallbackThread::AddPendingRequest() {
  const std::lock_guard lock(mutex_);
  if (pendingRequests_.use_count() == 1) requestsPendingSince_ = base::Clock::now();
  queueChanged_.notify_all();
  return pendingRequests_;
}

void CallbackThread::RunCallbacks() {
  std::unique_lock lock(mutex_);
  for (;;) {
    isRunningCallback_ = false;
    callbackAdded_.wait(lock, [this] { return !queue_.empty() || closed_; });
    isRunningCallback_ = true;
    if (closed_) return;
    Callback callback = std::move(queue_.front());
    queue_.pop_front();
    queuedBytes_ -= callback.data.size() + kCallbackOverhead;
    lock.unlock();
    queueChanged_.notify_all();
    callback.run(callback.data);
    callback.run = nullptr;  // before the mutex is locked, because destructors can be slow
    lock.lock();
    if (spareBuffers_.size() < kMaxSpareBuffers &&
        callback.data.capacity() <= kMaxSpareBufferSize) {
      spareBuffers_.push_back(std::move(callback.data));
    }
  }
}

void CallbackThread::Close() {
  {
    const std::lock_guard lock(mutex_);
    closed_ = true;
  }
  callbackAdded_.notify_one();
  queueChanged_.notify_all();
  if (thread_.joinable()) thread_.join();
}

}  // namespace device_link
