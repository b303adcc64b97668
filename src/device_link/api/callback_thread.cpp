#include "device_link/api/callback_thread.h"

#include <chrono>
#include <utility>

#include "base/thread.h"

namespace device_link {

void CallbackThread::Post(std::span<const uint8_t> data, std::function<void(Data)> callback) {
  constexpr size_t kMostWaiting = 8 << 20;  // seconds of video
  constexpr std::chrono::seconds kPatience{1};
  Callback added{{data.begin(), data.end()}, std::move(callback)};
  {
    std::unique_lock lock(mutex_);
    taken_.wait_for(lock, kPatience, [&] { return bytes_ < kMostWaiting || closed_; });
    if (closed_) return;
    if (thread_.joinable() || base::StartThread(thread_, "callbacks", [this] { Run(); })) {
      bytes_ += data.size();
      waiting_.push_back(std::exchange(added, {}));
    }
  }
  added_.notify_one();
  if (added.run) added.run(added.data);  // the system has no thread left
}

void CallbackThread::Run() {
  std::unique_lock lock(mutex_);
  for (;;) {
    added_.wait(lock, [this] { return !waiting_.empty() || closed_; });
    if (closed_) return;
    Callback callback = std::move(waiting_.front());
    waiting_.pop_front();
    lock.unlock();
    callback.run(callback.data);
    callback.run = nullptr;  // what it holds may take its time to end
    lock.lock();
    bytes_ -= callback.data.size();
    taken_.notify_all();
  }
}

void CallbackThread::Close() {
  {
    const std::lock_guard lock(mutex_);
    closed_ = true;
  }
  added_.notify_one();
  taken_.notify_all();
  if (thread_.joinable()) thread_.join();
}

}  // namespace device_link
