// The part of a media channel that client and device have in common: the messages that their
// applications exchange, and waiting for the peer's answers.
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
#include "uidl/media/frame_types.h"
#include "uidl/media/statistics.h"
#include "uidl/session.h"

namespace uidl {

// A message from the peer's application.
struct IOCtrl {
  uint32_t type = 0;
  std::vector<uint8_t> data;
};

// One end of a media channel: AvClient in the client, AvServer in the device.
//
// Any thread may call these functions. Messages from the peer are handled on the endpoint's thread.
// Unless noted otherwise, functions return 0, a positive result or an AV_ER_ code. Calls that wait
// return soon after the channel or its session is closed, or after the stop token requests a stop.
class AvChannel : public ChannelSink, public std::enable_shared_from_this<AvChannel> {
 public:
  // Receives the messages of the peer's application. While a handler is set, RecvIOCtrl gets none
  // of them. Called without any lock held.
  using IOCtrlHandler = std::function<void(uint32_t type, std::span<const uint8_t> data)>;
  static constexpr Clock::time_point kNoDeadline = Clock::time_point::max();
  // The most bytes of messages, and likewise of video, that may wait to be read on each channel.
  inline static std::atomic<size_t> maxUnreadBytes = 1024 * 1024;

  virtual ~AvChannel() = default;
  AvChannel(const AvChannel&) = delete;
  AvChannel& operator=(const AvChannel&) = delete;

  // Starts to receive messages, of which some may arrive before this returns. Fails with
  // AV_ER_CHANNEL_TAKEN if the session's channel is already in use.
  int Open();
  // Stops sending and receiving. The owner must call this and not only drop its shared_ptr, since a
  // call that is still running may keep the object alive.
  void Close();
  // Makes waiting calls check whether the session is still open.
  void WakeWaitingCalls();
  // Returns 0, or an AV_ER_ code for the reason why the channel can't be used.
  int status() const;
  // Returns AV_ER_CLIENT_ABORTED if the application has aborted the client's log-in,
  // AV_ER_SERVER_ABORTED if it has aborted the device's wait for a client, otherwise 0.
  virtual int abortError() const = 0;
  Session& session() const { return *session_; }
  // Returns how long the peer may take to answer before a request is repeated. Depends on the
  // route.
  milliseconds responseTimeout() const;

  // Sends a message to the peer's application and waits until the peer has received it. Fails with
  // AV_ER_IOCTRL_BUSY while another message is being sent.
  int SendIOCtrl(uint32_t type, std::span<const uint8_t> data,
                 Clock::time_point deadline = kNoDeadline);
  // Makes a waiting SendIOCtrl fail with AV_ER_IOCTRL_ABORTED.
  void AbortSendingIOCtrl();
  // Waits for a message from the peer, and reads the oldest unread one.
  int RecvIOCtrl(IOCtrl& message, Clock::time_point deadline);
  void SetIOCtrlHandler(IOCtrlHandler handler);

  // Raises the number of sound frames that are kept: by a client until they are read, by a device
  // for resending. A number below the present one has no effect.
  void RaiseSoundBufferLimit(size_t frames);

  // Sends a message without waiting for the peer. Until the message is delivered, the caller must
  // call RepeatUnansweredRequests regularly, or WaitForIOCtrlDelivery once.
  int StartSendingIOCtrl(uint32_t type, std::span<const uint8_t> data);
  // Waits until the message is delivered or the channel is closed.
  void WaitForIOCtrlDelivery();
  bool IsSendingIOCtrl() const;
  // Resends all requests that the peer hasn't answered in time.
  void RepeatUnansweredRequests();

  // Return the statistics of the device and of the client. This side counts its own statistics. For
  // the peer's, it returns the last report that the peer has sent.
  AV_ServerStatistics serverStatistics() const;
  AV_ClientStatistics clientStatistics() const;

 protected:
  // A message that is resent until the peer answers it.
  struct Request {
    std::string message;  // empty if no request is pending
    milliseconds repeatInterval{0};
    // Whether the header's tag is the time of sending, which must be updated before each
    // repetition.
    bool hasClockTag = false;
    // When to send the message next. 0 if it hasn't been sent yet.
    Clock::time_point nextSend;
    int abortError = 0;

    bool isPending() const { return !message.empty(); }
    void Clear() { message.clear(); }
  };
  using Lock = std::unique_lock<std::mutex>;
  // Work that must be done after mutex_ is unlocked, such as calling the application's callbacks.
  // Null if there is none.
  using Notification = std::function<void()>;

  // Subclasses must call Close in their destructors.
  AvChannel(std::shared_ptr<Session> session, uint8_t channel, std::stop_token stop);

  int Send(const Outbox& outbox);  // returns 0 or a negative code

  // The following functions must be called with mutex_ locked:
  virtual Notification HandleMessage(const AvMessage& message, std::span<const uint8_t> datagram,
                                     Outbox& out) = 0;
  Notification HandleIOCtrl(const AvMessage& message, std::span<const uint8_t> datagram,
                            Outbox& out);
  void HandleIOCtrlAnswer(const AvMessage& message);
  // Accepts message numbers from 1 again, because a new client starts to count at 1.
  void ResetReceivedMessageNumber() { lastReceivedNumber_ = 0; }
  virtual Notification HandleInternalIOCtrl(uint32_t type, const AvMessage& message);
  // Sends the request repeatedly until the peer answers it. Unlocks mutex_ while it waits.
  int SendUntilAnswered(Lock& lock, Request& request, Clock::time_point deadline);
  int SendIfDue(Request& request, Clock::time_point now);  // returns 0 or a negative code
  virtual void SendDueRequests(Clock::time_point now);
  virtual SoundBufferLimit& soundBufferLimit() = 0;

  const std::shared_ptr<Session> session_;
  const uint8_t channel_;
  const std::stop_token stop_;

  mutable std::mutex mutex_;
  std::condition_variable_any changed_;
  // Guarded by mutex_:
  ServerStatistics serverStatistics_;
  ClientStatistics clientStatistics_;

 private:
  // Prepares ioCtrlRequest_ for sending. Must be called with mutex_ locked.
  int PrepareIOCtrl(uint32_t type, std::span<const uint8_t> data);

  void OnMessage(std::span<const uint8_t> datagram) final;
  void OnSessionEnd(SessionStatus) final { WakeWaitingCalls(); }

  std::atomic<bool> isOpen_ = false;
  std::atomic<bool> isClosed_ = false;

  // Guarded by mutex_:
  Request ioCtrlRequest_;
  uint32_t ioCtrlStartClock_ = 0;
  bool isInSendIOCtrl_ = false;  // while a call of SendIOCtrl waits
  uint32_t lastSentNumber_ = 0;
  uint32_t lastReceivedNumber_ = 0;
  milliseconds ioCtrlRepeatInterval_;
  IOCtrlHandler ioCtrlHandler_;
  std::deque<IOCtrl> unreadIOCtrls_;
  size_t unreadBytes_ = 0;
};

}  // namespace uidl
