// The base of both ends of a canal. A canal is a media channel with its own thread, which does
// everything that takes time, so that the application never has to wait.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "base/gate.h"
#include "uidl/media/av_channel.h"

namespace uidl {

// Any thread may call the public functions. The application's callbacks are called on the canal's
// thread, without any lock held.
class CanalThread {
 public:
  struct Events {
    // Receives a DIDIZ2_SERVER_ or DIDIZ2_CLIENT_ code of canal.h and its value.
    std::function<void(int code, int value)> onStatus;
    // Called once, when the session has ended or the application has aborted the log-in.
    std::function<void(int code)> onEnd;
  };
  using DeliveryHandler = std::function<void()>;

  virtual ~CanalThread() = default;
  CanalThread(const CanalThread&) = delete;
  CanalThread& operator=(const CanalThread&) = delete;

  // Starts the canal's thread. Returns false if the system can't create a thread.
  static bool Start(const std::shared_ptr<CanalThread>& canal);
  // Closes the channel and stops the thread. After this returns, no callback of this canal runs,
  // except when Stop can't wait for a running callback without a deadlock. That is the case if Stop
  // is called
  // - from a callback of this canal
  // - from a callback of the endpoint
  // - from a callback of another canal that a callback of this canal is just stopping.
  void Stop();

  // Queues a message to the peer's application. Calls the handler once the peer has received it.
  int SendIOCtrl(uint32_t type, std::span<const uint8_t> data,
                 DeliveryHandler onDelivered = nullptr);
  void SetIOCtrlQueueLimit(size_t bytes);

 protected:
  static constexpr size_t kDefaultQueueLimit = 256 * 1024;
  static constexpr milliseconds kPollInterval{
      10};  // how often the thread looks for answers and frames

  template <class Record>
  static std::span<const uint8_t> BytesOf(const Record& record) {
    return {reinterpret_cast<const uint8_t*>(&record), sizeof record};
  }

  CanalThread(AvChannel& av, Events events) : avChannel_(av), events_(std::move(events)) {}

  // Does the work that is due, and returns the time at which it must be called again.
  virtual Clock::time_point RunDueTasks(Clock::time_point now) = 0;
  // Makes the thread call RunDueTasks now.
  void WakeThread();
  bool mustStop() const { return mustStop_; }

  AvChannel& avChannel_;
  const Events events_;
  // Set by RunDueTasks once the client is logged in. Messages are sent only after that.
  bool isClientLoggedIn_ = false;

 private:
  struct Message {
    uint32_t type;
    std::vector<uint8_t> data;
    DeliveryHandler onDelivered;
  };

  void RunThread();
  // Returns false once the channel has ended. Reports the end to the application the first time.
  bool IsChannelAlive();
  // Returns true while some of the queued messages aren't delivered yet.
  bool SendQueuedMessages();

  std::atomic<bool> mustStop_ = false;
  base::Gate gate_;              // the thread runs inside this gate, so that Stop can wait for it
  bool hasReportedEnd_ = false;  // used only by the canal's thread

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool isWoken_ = false;
  std::deque<Message> messages_;
  bool isSending_ = false;  // whether the first message was sent but isn't delivered yet
  size_t messageBytes_ = 0;
  size_t messageLimit_ = kDefaultQueueLimit;
};

}  // namespace uidl
