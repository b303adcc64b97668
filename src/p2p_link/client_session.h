// One connection to one device.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

#include "base/clock.h"
#include "base/gate.h"
#include "p2p_link/bandwidth.h"
#include "p2p_link/inbox.h"
#include "p2p_link/link.h"
#include "p2p_link/link_library.h"
#include "vlnk.h"

namespace p2p_link {

// Results of the client interface, besides a device's own status.
constexpr int kSuccess = 0;
constexpr int kBadCall = -1;
constexpr int kNoReply = -2;
constexpr int kUseOtherLibrary = -12;
constexpr int kLinkFailure = -13;
constexpr int kNotSent = -14;

struct Answer {
  int result = kNoReply;
  std::vector<uint8_t> reply;  // the whole message; empty if there is none
};

// Hears of a session's device, on the session's receive thread. Data is good during the call only.
// Every call may close the session.
class ClientEvents {
 public:
  virtual void OnConnect(const std::string& /*how*/) {}  // on the thread that connects
  virtual void OnDisconnect(int reason) = 0;             // also from inside Close
  virtual void OnFrame(const Frame& frame) = 0;          // live or recorded
  virtual void OnVconData(uint32_t channel, const std::string& data) = 0;
  virtual void OnSetupReply(const std::string& data) = 0;
  virtual void OnStreamReply(StreamOperation, uint32_t /*channel*/, uint32_t /*stream*/,
                             int /*status*/, const std::string& /*text*/) {}
  virtual void OnResult(Request, int /*status*/) {}  // of log-ins, moving cameras and calls
  virtual void OnError(std::string_view) {}

 protected:
  ~ClientEvents() = default;
};

// Any thread may call, events included. A receive thread hands over what the device sends, in
// its order, so that the link's threads never wait for an event.
class ClientSession : private LinkSink, public std::enable_shared_from_this<ClientSession> {
 public:
  // The context is for the log alone: it tells whose session this is.
  ClientSession(ClientEvents& events, const void* context, std::shared_ptr<LinkLibrary> library);
  virtual ~ClientSession() = default;

  // Once; after a failure, and when the device has been lost, it may be tried again.
  int Connect(const std::string& uid, const std::string& host, uint16_t port);
  // The last call. Once it has returned there are no more events, but for the one that calls it. It
  // may wait a second for the device: whoever closes several sessions begins with all of them.
  void BeginClose();
  void Close();

  int Send(const std::string& message);
  int Tell(Request kind, std::string_view payload, std::string_view data = {});
  // Waits for the reply, or until the caller wants to stop; the link isn't touched by that. A bad
  // call in an event, which has to return before the reply is read.
  Answer Ask(Request kind, base::milliseconds limit, std::string_view payload,
             std::string_view data = {}, std::stop_token stop = {});

  int OpenStream(uint32_t channel, uint32_t stream);
  void AwaitKeyFrame(uint32_t kind, uint32_t channel) { inbox_.AwaitKeyFrame(kind, channel); }

  // One search at a time: false while there is another.
  bool BeginSearch() { return !isSearching_.exchange(true); }
  void EndSearch() { isSearching_ = false; }

 private:
  enum class Phase { kNew, kConnecting, kConnected, kLost, kClosed };

  void OnData(std::span<const uint8_t> message) override { inbox_.Put(message); }
  bool HasRoom() override;
  void OnClose(int code) override;
  void OnError(int code) override;
  void OnBandwidth(const iot_bandwidth_stat_t& traffic) override;

  bool BeginConnect();
  int OnConnected(int code);

  // On the receive thread:
  void Receive();
  void OnMessage(std::vector<uint8_t> message);
  void OnLost();
  void OnFrame(const Frame& frame);
  void OnReply(const Reply& reply);
  void OnStreamReply(const Reply& reply);
  void OnSetupReply(const Reply& reply, Bytes bytes, uint32_t size);
  void LogFirstFrames(const Frame& frame);
  long long MsSinceOpen();  // of the stream

  ClientEvents& events_;
  base::Gate gate_;                     // in front of the events
  base::Gate goodbye_;                  // in front of the one that tells of a close
  std::atomic<bool> isLeaving_{false};  // a connected device, which hasn't been told yet
  const void* const context_;
  std::atomic<uint32_t> nextId_{1};
  std::atomic<bool> isSearching_{false};
  Inbox inbox_;
  std::atomic<bool> deviceWaits_{false};  // for room in the inbox
  BandwidthReports bandwidth_;            // used by the link's thread alone

  std::mutex mutex_;
  std::condition_variable_any changed_;
  // Guarded by mutex_:
  Phase phase_ = Phase::kNew;
  std::thread receiver_;
  bool isAsking_ = false;  // devices expect one question at a time
  std::optional<uint32_t> awaitedId_;
  std::optional<Answer> answer_;
  base::Clock::time_point streamOpened_;
  int framesToLog_ = 0;

  const std::unique_ptr<Link> link_;  // ends first: until then it calls this object
};

}  // namespace p2p_link
