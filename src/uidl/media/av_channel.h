// The base class of both ends of a media channel. It exchanges messages between the applications on
// both sides, and repeats requests until the peer answers.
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

// One end of a media channel: AvClient in the client, AvServer in the device. All public functions
// are thread-safe. Unless noted otherwise, they return 0 or a positive result on success, and an
// AV_ER_ code on failure.
class AvChannel : public ChannelSink, public std::enable_shared_from_this<AvChannel> {
 public:
  // Receives the messages from the peer's application. While a handler is set, RecvIOCtrl returns
  // no new messages. The handler is called while no mutex is locked.
  using IOCtrlHandler = std::function<void(uint32_t type, std::span<const uint8_t> data)>;
  static constexpr Clock::time_point kNoDeadline = Clock::time_point::max();
  // How many bytes of unread messages each channel can store. The same limit applies to its unread
  // video.
  inline static std::atomic<size_t> maxUnreadBytes = 1024 * 1024;

  virtual ~AvChannel() = default;
  AvChannel(const AvChannel&) = delete;
  AvChannel& operator=(const AvChannel&) = delete;

  // Starts to receive messages. The first ones can arrive before this function returns. Fails with
  // AV_ER_CHANNEL_TAKEN if the session's channel is already in use.
  int StartReceiving();
  // Stops sending and receiving. The owner must call this function. Releasing the shared_ptr isn't
  // enough, because a function that is still waiting can keep the object alive.
  void Close();
  // Makes all waiting functions check whether the channel and its session are still open.
  void WakeWaitingThreads();
  // Returns 0 if the channel can be used, otherwise an AV_ER_ code that says why not.
  int status() const;
  // Returns 0, or an error code if the application has aborted the log-in: AV_ER_CLIENT_ABORTED in
  // a client, AV_ER_SERVER_ABORTED in a device.
  virtual int abortError() const = 0;
  Session& session() const { return *session_; }
  // Returns how long to wait for an answer before a request is repeated. This is 50 ms on the local
  // network, 400 ms through a relay, and otherwise 100 ms.
  milliseconds responseTimeout() const;

  // Sends a message to the peer's application and waits until the peer has received it. Fails with
  // AV_ER_IOCTRL_BUSY while another message is being sent.
  int SendIOCtrl(uint32_t type, std::span<const uint8_t> data,
                 Clock::time_point deadline = kNoDeadline);
  // Makes a waiting SendIOCtrl fail with AV_ER_IOCTRL_ABORTED.
  void AbortSendingIOCtrl();
  // Reads the oldest unread message from the peer's application. If there is none, waits for one.
  int RecvIOCtrl(IOCtrl& message, Clock::time_point deadline);
  void SetIOCtrlHandler(IOCtrlHandler handler);

  // Sets how many sound frames are stored: in a client until they are read, in a device for
  // resending. The number can only be raised.
  void RaiseSoundBufferLimit(size_t frames);

  // Sends a message to the peer's application, without waiting for the answer. If the message gets
  // lost, it is repeated only by WaitForIOCtrlDelivery and RepeatUnansweredRequests.
  int StartSendingIOCtrl(uint32_t type, std::span<const uint8_t> data);
  // Waits until the message of StartSendingIOCtrl is delivered, or until the channel is closed.
  void WaitForIOCtrlDelivery();
  bool IsSendingIOCtrl() const;
  // Repeats all requests that the peer hasn't answered in time.
  void RepeatUnansweredRequests();

  // These functions return the statistics of the device and of the client. This side counts its own
  // traffic, and the peer reports the rest from time to time.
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
  // A function to be called after mutex_ is unlocked, for example to notify the application. Null
  // if there is nothing to do.
  using DeferredCall = std::function<void()>;

  // Subclasses must call Close in their destructors, so that no message arrives during the
  // destruction.
  AvChannel(std::shared_ptr<Session> session, uint8_t channel, std::stop_token stop);

  int Send(const Outbox& outbox);  // returns 0 or a negative code

  // The following functions must be called with mutex_ locked:
  virtual DeferredCall HandleMessage(const AvMessage& message, std::span<const uint8_t> datagram,
                                     Outbox& out) = 0;
  DeferredCall HandleReceivedIOCtrl(const AvMessage& message, std::span<const uint8_t> datagram,
                                    Outbox& out);
  void CompleteSentIOCtrl(const AvMessage& answer);
  // Called when a new client logs in, because its message numbers start at 1 again.
  void ForgetLastReceivedMessage() { lastReceivedNumber_ = 0; }
  virtual DeferredCall ExecuteInternalIOCtrl(uint32_t type, const AvMessage& message);
  // Sends the request repeatedly until the peer answers it. Unlocks mutex_ while it waits.
  int SendUntilAnswered(Lock& lock, Request& request, Clock::time_point deadline);
  int SendRequestIfDue(Request& request, Clock::time_point now);  // returns 0 or a negative code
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
  void OnSessionEnd(SessionStatus) final { WakeWaitingThreads(); }

  std::atomic<bool> isOpen_ = false;
  std::atomic<bool> isClosed_ = false;

  // Guarded by mutex_:
  Request ioCtrlRequest_;
  uint32_t ioCtrlStartClock_ = 0;
  bool isInSendIOCtrl_ = false;  // true while SendIOCtrl waits for the peer's answer
  uint32_t lastSentNumber_ = 0;
  uint32_t lastReceivedNumber_ = 0;
  milliseconds ioCtrlRepeatInterval_;
  IOCtrlHandler ioCtrlHandler_;
  std::deque<IOCtrl> unreadIOCtrls_;
  size_t unreadBytes_ = 0;
};

}  // namespace uidl
