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
constexpr size_t kCallbackSize = 256;  // about, without its data

}  // namespace

void CallbackThread::Post(std::span<const uint8_t> data, std::function<void(Data)> callback) {
  constexpr size_t kMostWaiting = 64 << 10;  // a fraction of a second of video
  constexpr size_t kMostDuringQuestions = 64 << 20;
  constexpr std::chrono::seconds kPatience{2};  // devices have to go on hearing of this side
  constexpr base::milliseconds kShortQuestion{20};
  Callback added{{}, std::move(callback)};
  std::unique_lock lock(mutex_);
  // A short question needs no long queue. If it allowed one, each PTZ command would delay the video.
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
  // A callback that closes a gate in which this thread is doesn't wait for it in turn.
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
  if (!hasThread) return added.run(added.data);  // the system has none left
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
    callback.run = nullptr;  // what it holds may take its time to end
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
