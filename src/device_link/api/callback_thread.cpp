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
  constexpr size_t kHardMaxQueuedBytes = 64 << 20;
  // When the queue has reached kMaxQueuedBytes, Post waits at most this long. Then it adds the data
  // anyway, because the calling thread also has to send keep-alive messages to the device.
  constexpr std::chrono::seconds kMaxWait{2};
  constexpr base::milliseconds kShortRequest{20};
  Callback added{{}, std::move(callback)};
  std::unique_lock lock(mutex_);
  // Waits until the queue is shorter than kMaxQueuedBytes, or until kMaxWait has passed.
  //
  // If a request to the device has been pending for kShortRequest, the wait ends early, because
  // only the calling thread can receive the answer. Shorter requests don't end the wait. Otherwise,
  // each of them would make the queue longer, and a long queue delays the video.
  const auto waitForSpace = [&] {
    const auto deadline = base::Clock::now() + kMaxWait;
    while (isRunningCallback_ && queuedBytes_ >= kMaxQueuedBytes && !closed_) {
      const bool hasPendingRequests = pendingRequests_.use_count() > 1;
      const auto end =
          hasPendingRequests ? std::min(deadline, requestsPendingSince_ + kShortRequest) : deadline;
      if (base::Clock::now() >= end) break;
      queueChanged_.wait_until(lock, end);
    }
    // The queue must never become longer than kHardMaxQueuedBytes, so this wait has no
    // time limit.
    queueChanged_.wait(lock, [this] { return queuedBytes_ < kHardMaxQueuedBytes || closed_; });
  };
  // Post waits here for the application's callback. If this callback closes a base::Gate, it waits
  // for all threads that are running callbacks of the gate. The calling thread can be one of them,
  // and both threads would then wait for each other. WaitFromCallback prevents this deadlock.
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
