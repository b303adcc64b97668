// An application whose callback doesn't return while the device keeps sending frames.
#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <span>
#include <string>
#include <thread>
#include <utility>

#include "base/bytes.h"
#include "device_link/api/callback_thread.h"

namespace device_link {

class SlowApplication {
 public:
  using Callback = std::function<void(CallbackThread::Data)>;
  using Post = std::function<void(std::span<const uint8_t> data, Callback callback)>;

  // "post" must pass the data and the callback on to a CallbackThread.
  explicit SlowApplication(Post post) : post_(std::move(post)) {
    post_({}, [this](auto) {
      isRunning_.set_value();
      mayReturn_.get_future().wait();
    });
    isRunning_.get_future().wait();
    receiveThread_ = std::thread([this] {
      for (const std::string frame(20'000, 'x'); !isOver_; ++queuedFrameCount_) {
        post_(base::AsBytes(frame), [](auto) {});
      }
    });
  }

  // Lets the callback return.
  ~SlowApplication() {
    isOver_ = true;
    mayReturn_.set_value();
    receiveThread_.join();
  }

  int queuedFrameCount() const { return queuedFrameCount_; }

 private:
  const Post post_;
  std::promise<void> isRunning_;
  std::promise<void> mayReturn_;
  std::atomic<bool> isOver_ = false;
  std::atomic<int> queuedFrameCount_ = 0;
  std::thread receiveThread_;
};

}  // namespace device_link
