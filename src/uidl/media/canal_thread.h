// The base class of both ends of a canal. A canal is a media channel with its own thread. This
// thread does everything that takes time, so that the application never has to wait.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "base/gate.h"
#include "uidl/media/av_channel.h"

namespace uidl {

// The public functions are thread-safe. The application's callbacks are called while no mutex is
// locked. The callbacks for messages and passwords run on the endpoint's thread, the others on the
// canal's thread.
class CanalThread {
 public:
  struct Callbacks {
    // Called for each event. `code` is a DIDIZ2_SERVER_ or DIDIZ2_CLIENT_ code of canal.h, which
    // also describes `value`.
    std::function<void(int code, int value)> onStatus;
    // Called with an AV_ER_ code when the session has ended, or when the application has aborted
    // the log-in.
    std::function<void(int code)> onEnd;
  };
  using DeliveryHandler = std::function<void()>;

  virtual ~CanalThread() = default;
  CanalThread(const CanalThread&) = delete;
  CanalThread& operator=(const CanalThread&) = delete;

  // Starts the canal's thread. Returns false if the system can't create a thread.
  static bool StartThread(const std::shared_ptr<CanalThread>& canal);
  // Closes the channel, stops the thread, and waits until running callbacks of this canal have
  // returned. Doesn't wait where this would be a deadlock, for example in such a callback.
  void Stop();

  // Queues a message to the peer's application. Calls onDelivered when the peer has received it.
  int QueueIOCtrl(uint32_t type, std::span<const uint8_t> data,
                  DeliveryHandler onDelivered = nullptr);
  void SetIOCtrlQueueLimit(size_t bytes);

 protected:
  static constexpr size_t kDefaultQueueLimit = 256 * 1024;
  // How often the thread checks for answers and new frames.
  static constexpr milliseconds kPollInterval{10};

  template <class Record>
  static std::span<const uint8_t> BytesOf(const Record& value) {
    return {reinterpret_cast<const uint8_t*>(&value), sizeof value};
  }

  CanalThread(AvChannel& av, Callbacks callbacks)
      : avChannel_(av), callbacks_(std::move(callbacks)) {}

  // Does the work that is due, for example sends queued frames. Returns when to call this function
  // again.
  virtual Clock::time_point RunDueTasks(Clock::time_point now) = 0;
  // Wakes the thread, so that it does the work that is due.
  void WakeThread();
  bool mustStop() const { return mustStop_; }

  AvChannel& avChannel_;
  const Callbacks callbacks_;
  // Set by the subclass after the client has logged in. Queued messages are sent only after that.
  bool isClientLoggedIn_ = false;

 private:
  struct Message {
    uint32_t type;
    std::vector<uint8_t> data;
    DeliveryHandler onDelivered;
  };

  void RunTasksUntilStopped();
  // Returns whether the channel can still be used. The first call after the channel has ended also
  // calls the callback onEnd.
  bool IsChannelAlive();
  // Sends the queued messages. Returns true if some of them aren't delivered yet.
  bool SendQueuedMessages();

  std::atomic<bool> mustStop_ = false;
  base::Gate gate_;              // the thread runs inside this gate, so that Stop can wait for it
  bool hasReportedEnd_ = false;  // used only by the canal's thread

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool isWoken_ = false;
  std::deque<Message> messages_;
  // Whether the first message in messages_ was sent but isn't delivered yet.
  bool isSending_ = false;
  size_t messageBytes_ = 0;
  size_t messageLimit_ = kDefaultQueueLimit;
};

}  // namespace uidl
