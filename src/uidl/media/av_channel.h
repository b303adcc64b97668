// What both ends of a media channel share: the messages that their applications exchange, and how
// they wait for each other.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <vector>

#include "uidl/media/av_message.h"
#include "uidl/media/frame_order.h"
#include "uidl/media/statistics.h"
#include "uidl/session.h"

namespace uidl {

struct IOCtrl {
  uint32_t type = 0;
  std::vector<uint8_t> data;
};

// Any thread may call. What the other end sends comes on the session's thread. Results are 0 or
// positive, or an AV_ER_ code. Calls that wait return soon after the channel or its session has
// closed, or a stop is requested.
class AvChannel : public ChannelSink, public std::enable_shared_from_this<AvChannel> {
 public:
  // Called with no lock held, in place of RecvIOCtrl.
  using OnIOCtrl = std::function<void(uint32_t type, std::span<const uint8_t> data)>;
  static constexpr Clock::time_point kForEver = Clock::time_point::max();
  // Of messages, and of pictures, that may wait to be read on a channel.
  inline static std::atomic<size_t> unreadLimit = 1024 * 1024;

  virtual ~AvChannel() = default;
  AvChannel(const AvChannel&) = delete;
  AvChannel& operator=(const AvChannel&) = delete;

  // Lets messages in, which may come at once. Somebody else may have the session's channel.
  int Open();
  // Nothing comes or goes any more. Who shares an end closes it: the last hold may be a call's.
  void Close();
  // Has calls that wait look whether the session still stands.
  void Wake();
  // 0, or why the channel can't be used.
  int status() const;
  // 0, or AV_ER_CLIENT_ABORTED or AV_ER_SERVER_ABORTED once the application doesn't want the client
  // to be let in any more.
  virtual int abortedWith() const = 0;
  Session& session() const { return *session_; }
  // How long an answer may take.
  milliseconds sendInterval() const;

  // Returns 0 once the other side has the message. One at a time.
  int SendIOCtrl(uint32_t type, std::span<const uint8_t> data,
                 Clock::time_point deadline = kForEver);
  void AbortIOCtrl();
  // The oldest message that wasn't read yet.
  int RecvIOCtrl(IOCtrl& message, Clock::time_point deadline);
  void SetOnIOCtrl(OnIOCtrl handler);

  // How many frames of sound are kept: by a client until they are read, by a device to be sent again.
  // Only ever more.
  void GrowSoundSlots(size_t count);

  // The same without waiting: either Repeat has to be called often, or FinishIOCtrl, which waits.
  int BeginIOCtrl(uint32_t type, std::span<const uint8_t> data);
  void FinishIOCtrl();
  bool IsSendingIOCtrl() const;
  // Sends again what hasn't been answered in time.
  void Repeat();

  // One of them is the other end's, as it has told.
  AV_ServerStatistics serverStatistics() const;
  AV_ClientStatistics clientStatistics() const;

 protected:
  // A message that is sent until it is answered.
  struct Request {
    std::string message;  // empty: there is none
    milliseconds period{0};
    bool hasClock = false;   // as its tag
    Clock::time_point next;  // when it is due; 0: it hasn't been sent yet
    int abortedWith = 0;

    bool isOpen() const { return !message.empty(); }
    void End() { message.clear(); }
  };
  using Lock = std::unique_lock<std::mutex>;
  // What the application hears, once no lock is held.
  using News = std::function<void()>;

  // The ends close it in their destructors.
  AvChannel(std::shared_ptr<Session> session, uint8_t channel, std::stop_token stop);

  int Send(const Outbox& out);  // 0 or negative

  // With mutex_ held:
  virtual News Handle(const AvMessage& message, std::span<const uint8_t> datagram, Outbox& out) = 0;
  News HandleIOCtrl(const AvMessage& message, std::span<const uint8_t> datagram, Outbox& out);
  void HandleIOCtrlAnswer(const AvMessage& message);
  // Another client counts its messages anew.
  void ForgetReceived() { lastReceived_ = 0; }
  virtual News HandleInnerIOCtrl(uint32_t type, const AvMessage& message);
  // Sends the request until it is answered. Others may take the lock meanwhile.
  int Await(Lock& lock, Request& request, Clock::time_point deadline);
  int SendIfDue(Request& request, Clock::time_point now);  // 0 or negative
  virtual void RepeatRequests(Clock::time_point now);
  virtual SoundSlots& soundSlots() = 0;

  const std::shared_ptr<Session> session_;
  const uint8_t channel_;
  const std::stop_token stop_;

  mutable std::mutex mutex_;
  std::condition_variable_any changed_;
  // Guarded by mutex_:
  ServerStatistics server_;
  ClientStatistics client_;

 private:
  int Begin(uint32_t type, std::span<const uint8_t> data);  // with mutex_ held

  void OnMessage(std::span<const uint8_t> datagram) final;
  void OnEnd(SessionStatus) final { Wake(); }

  std::atomic<bool> isOpen_ = false;
  std::atomic<bool> isClosed_ = false;

  // Guarded by mutex_:
  Request ioCtrl_;
  uint32_t ioCtrlBegan_ = 0;
  bool isSending_ = false;  // a call of SendIOCtrl
  uint32_t lastSent_ = 0;
  uint32_t lastReceived_ = 0;
  milliseconds ioCtrlPeriod_;
  OnIOCtrl onIOCtrl_;
  std::deque<IOCtrl> received_;
  size_t receivedBytes_ = 0;
};

}  // namespace uidl
