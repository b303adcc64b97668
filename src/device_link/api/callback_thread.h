// Runs the callbacks of an application on a separate thread. A slow callback therefore doesn't
// delay the threads that receive data from the device.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

#include "base/clock.h"

namespace device_link {

// All functions are thread-safe, but a callback must not call Close.
class CallbackThread {
 public:
  using Data = std::span<uint8_t>;

  ~CallbackThread() { Close(); }

  // Queues a callback, which receives a copy of the data. If the queue is full, waits until the
  // application has caught up. This also slows down the device, so that the application doesn't
  // fall far behind live video.
  void Post(std::span<const uint8_t> data, std::function<void(Data)> callback);
  // Must be called before a thread sends a request to the device and waits for the answer. Returns
  // another pointer to the same device. The request is pending while this pointer exists: Post then
  // accepts much more data before it waits. Otherwise, the receive thread could be stuck in Post
  // and never read the answer.
  template <class Device>
  std::shared_ptr<Device> GetDeviceForBlockingRequest(const std::shared_ptr<Device>& device) {
    return {device.get(), [device, pendingRequest = AddPendingRequest()](Device*) {}};
  }
  // Waits until the running callback has returned. Discards all queued callbacks, and those that
  // are posted later.
  void Close();

 private:
  struct Callback {
    std::vector<uint8_t> data;
    std::function<void(Data)> run;
  };

  void RunCallbacks();
  std::shared_ptr<void> AddPendingRequest();

  // Every caller that is waiting for the device's answer has a copy of this pointer. The number of
  // copies shows whether requests are pending.
  const std::shared_ptr<void> pendingRequests_ = std::make_shared<char>();

  std::mutex mutex_;
  std::condition_variable callbackAdded_;
  std::condition_variable queueChanged_;  // Post waits for this when the queue is full
  // Guarded by mutex_:
  std::deque<Callback> queue_;
  // Size of the queued callbacks and their data. Post waits when this becomes too large.
  size_t queuedBytes_ = 0;
  // Buffers of finished callbacks. They are reused because allocating memory takes longer than
  // copying the data.
  std::vector<std::vector<uint8_t>> spareBuffers_;
  // False while the thread waits for a callback. In this state, Post doesn't wait for space in the
  // queue.
  bool isRunningCallback_ = false;
  bool closed_ = false;
  base::Clock::time_point requestsPendingSince_;  // when the oldest pending request began
  std::thread thread_;                            // started by the first call of Post
};

}  // namespace device_link
