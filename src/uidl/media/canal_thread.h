// A media channel with a thread of its own, which does what applications would have to wait for. This
// is what both ends share.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "base/gate.h"
#include "uidl/media/av_channel.h"

namespace uidl {

// Any thread may call. What the application hears comes from the canal's thread, with no lock held.
class CanalThread {
 public:
  struct Events {
    std::function<void(int code, int value)> onStatus;  // DIDIZ2_SERVER_ or DIDIZ2_CLIENT_
    std::function<void(int code)> onEnd;                // of the session or by an abort; once
  };
  using Done = std::function<void()>;

  virtual ~CanalThread() = default;
  CanalThread(const CanalThread&) = delete;
  CanalThread& operator=(const CanalThread&) = delete;

  // False when the system has no thread left.
  static bool Start(const std::shared_ptr<CanalThread>& canal);
  // Closes the channel, too. Once it has returned, nothing is heard any more, unless it came from a
  // callback that can't wait for that: of this canal, of one that is closing this one, or of the kit.
  void Stop();

  // Queues a message. Done is called once the other side has it.
  int SendIOCtrl(uint32_t type, std::span<const uint8_t> data, Done done = nullptr);
  void SetIOCtrlLimit(size_t bytes);

 protected:
  static constexpr size_t kUsualLimit = 256 * 1024;
  static constexpr milliseconds kSoon{10};  // while something is on its way

  template <class Record>
  static std::span<const uint8_t> BytesOf(const Record& record) {
    return {reinterpret_cast<const uint8_t*>(&record), sizeof record};
  }

  CanalThread(AvChannel& av, Events events) : av_(av), events_(std::move(events)) {}

  // Does what is due and says when there will be more.
  virtual Clock::time_point Work(Clock::time_point now) = 0;
  // Has the thread work now.
  void Wake();
  bool mustStop() const { return mustStop_; }

  AvChannel& av_;
  const Events events_;
  bool isLoggedIn_ = false;  // the client; set by Work. Before, nobody takes messages

 private:
  struct Message {
    uint32_t type;
    std::vector<uint8_t> data;
    Done done;
  };

  void Run();
  // False when it is over.
  bool IsAlive();
  bool SendMessages();

  std::atomic<bool> mustStop_ = false;
  base::Gate gate_;          // the thread is inside
  bool hasToldEnd_ = false;  // used by the thread alone

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  bool isWoken_ = false;
  std::deque<Message> messages_;  // the first is on its way if isSending_
  bool isSending_ = false;
  size_t messageBytes_ = 0;
  size_t messageLimit_ = kUsualLimit;
};

}  // namespace uidl
