#include "device_link/api/callback_thread.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/gate.h"
#include "base/thread.h"

namespace device_link {
namespace {

constexpr size_t kMostSpare = 4;
constexpr size_t kLargestSpare = 256 << 10;
constexpr size_t kCallbackSize = 256;  // approximate size of a queued callback without its data

}  // namespace

void CallbackThread::Post(std::span<const uint8_t> data, std::function<void(Data)> callback) {
  constexpr size_t kMostWaiting = 64 << 10;  // less than a second of video
  constexpr size_t kMostDuringQuestions = 64 << 20;
  // How long Post waits for a slow callback. The waiting thread also has to send keep-alive
  // messages to the device.
  constexpr std::chrono::seconds kPatience{2};
  constexpr base::milliseconds kShortQuestion{20};
  Callback added{{}, std::move(callback)};
  std::unique_lock lock(mutex_);
  // Waits until the queue has space. While requests are pending, a longer queue is allowed, but
  // only after kShortRequest: otherwise each PTZ command would let frames queue up and delay the
  // video.
  const auto waitForRoom = [&] {
    const auto limit = base::Clock::now() + kPatience;
    while (isBusy_ && bytes_ >= kMostWaiting && !closed_) {
      const bool isAsked = questions_.use_count() > 1;
      const auto end = isAsked ? std::min(limit, askedAt_ + kShortQuestion) : limit;
      if (base::Clock::now() >= end) break;
      mayPost_.wait_until(lock, end);
    }
    mayPost_.wait(lock, [this] { return bytes_ < kMostDuringQuestions || closed_; });
  };
  // The running callback may close a gate that this thread has entered. Gate::WaitForThread makes
  // sure that the callback doesn't wait for this thread then, which would be a deadlock.
  if (bytes_ >= kMostWaiting && !closed_) base::Gate::Await(thread_.get_id(), waitForRoom);
  if (closed_) return;
  const bool hasThread =
      thread_.joinable() || base::StartThread(thread_, "callbacks", [this] { Run(); });
  if (!spare_.empty()) {
    added.data.swap(spare_.back());
    spare_.pop_back();
  }
  lock.unlock();
  added.data.assign(data.begin(), data.end());
  if (!hasThread) return added.run(added.data);  // the system can't start another thread
  lock.lock();
  bytes_ += data.size() + kCallbackSize;
  waiting_.push_back(std::move(added));
  lock.unlock();
  added_.notify_one();
}

std::shared_ptr<void> CallbackThread::AllowLongQueue() {
  const std::lock_guard lock(mutex_);
  if (questions_.use_count() == 1) askedAt_ = base::Clock::now();
  mayPost_.notify_all();
  return questions_;
}

void CallbackThread::Run() {
  std::unique_lock lock(mutex_);
  for (;;) {
    isBusy_ = false;
    added_.wait(lock, [this] { return !waiting_.empty() || closed_; });
    isBusy_ = true;
    if (closed_) return;
    Callback callback = std::move(waiting_.front());
    waiting_.pop_front();
    bytes_ -= callback.data.size() + kCallbackSize;
    lock.unlock();
    mayPost_.notify_all();
    callback.run(callback.data);
    callback.run = nullptr;  // destroyed while the mutex is unlocked, because this may take long
    lock.lock();
    if (spare_.size() < kMostSpare && callback.data.capacity() <= kLargestSpare) {
      spare_.push_back(std::move(callback.data));
    }
  }
}

void CallbackThread::Close() {
  {
    const std::lock_guard lock(mutex_);
    closed_ = true;
  }
  added_.notify_one();
  mayPost_.notify_all();
  if (thread_.joinable()) thread_.join();
}

}  // namespace device_link
