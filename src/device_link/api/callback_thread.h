// The thread on which an application hears what a device sends. This is why a callback may wait for
// whatever it likes: for the device's answer to its own question, or for a lock that somebody holds who
// waits for the device. The threads that receive don't wait for it. They go on reading answers and
// acknowledgements.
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

// Any thread may call, but a callback not Close.
class CallbackThread {
 public:
  using Data = std::span<uint8_t>;

  ~CallbackThread() { Close(); }

  // Has the callback made, with a copy of the data, once those before it have returned. An application
  // that is slower than its device slows that down, or it would hear of what is long past: when more
  // than a little is waiting, this waits, too.
  void Post(std::span<const uint8_t> data, std::function<void(Data)> callback);
  // Returns the device for a call that asks it something. Once the caller has held the result for a
  // moment, Post queues much more data without waiting: the device's answer may arrive behind that data,
  // and the running callback may be waiting for the answer.
  template <class Device>
  std::shared_ptr<Device> ForQuestion(const std::shared_ptr<Device>& device) {
    return {device.get(), [device, longQueue = AllowLongQueue()](Device*) {}};
  }
  // Waits for the callback that is under way. Those behind it are left out, and so are later ones.
  void Close();

 private:
  struct Callback {
    std::vector<uint8_t> data;
    std::function<void(Data)> run;
  };

  void Run();
  std::shared_ptr<void> AllowLongQueue();

  // Each pending question has a copy of this pointer, which may outlive this object.
  const std::shared_ptr<void> questions_ = std::make_shared<char>();

  std::mutex mutex_;
  std::condition_variable added_;
  std::condition_variable mayPost_;  // what Post waits for
  // Guarded by mutex_:
  std::deque<Callback> waiting_;
  size_t bytes_ = 0;                         // of what waits
  std::vector<std::vector<uint8_t>> spare_;  // used again: new memory costs more than the copy
  bool isBusy_ = false;  // or it sleeps, or is just waking up, for which nobody waits
  bool closed_ = false;
  base::Clock::time_point askedAt_;  // when the first of the pending questions began
  std::thread thread_;               // from the first callback on
};

}  // namespace device_link
