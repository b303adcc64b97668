// A client's session with one device. Sends requests to the device, and passes the device's replies
// and frames to ClientEvents.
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

// Result codes of the client functions. Functions that wait for a reply can also return the status
// that the device has sent.
constexpr int kSuccess = 0;
constexpr int kInvalidCall = -1;
constexpr int kNoReply = -2;
constexpr int kUseOtherLibrary = -12;
constexpr int kLinkFailure = -13;
constexpr int kNotSent = -14;

struct RequestResult {
  int result = kNoReply;
  std::vector<uint8_t> reply;  // the complete reply message; empty if none was received
};

// Receives the events of a session. Unless a comment says otherwise, the functions are called on
// the session's receive thread. Data is valid only during the call. The session can be closed
// inside each of these functions.
class ClientEvents {
 public:
  // Called inside ClientSession::Connect. "linkType" is a name such as "IpUdp".
  virtual void OnConnect(const std::string& linkType) {}
  // "reason" is VLNK_LOST if the connection was lost, or VLNK_CLOSED if this function is called by
  // ClientSession::Close.
  virtual void OnDisconnect(int reason) = 0;
  // Receives live and recorded frames.
  virtual void OnFrame(const Frame& frame) = 0;
  virtual void OnVconData(uint32_t channel, const std::string& data) = 0;
  virtual void OnSetupReply(const std::string& data) = 0;
  virtual void OnStreamReply(StreamOperation operation, uint32_t channel, uint32_t stream,
                             int status, const std::string& text) {}
  // Reports the status with which the device has replied to a log-in, a camera movement or a voice
  // call.
  virtual void OnRequestResult(Request request, int status) {}
  virtual void OnError(std::string_view text) {}

 protected:
  ~ClientEvents() = default;
};

// All functions can be called from any thread, and also from the functions of ClientEvents. The
// session calls ClientEvents on a receive thread of its own, so a slow function doesn't block the
// link's thread.
class ClientSession : private LinkSink, public std::enable_shared_from_this<ClientSession> {
 public:
  // "context" identifies the owner of the session in the log. It isn't used otherwise.
  ClientSession(ClientEvents& events, const void* context, std::shared_ptr<LinkLibrary> library);
  virtual ~ClientSession() = default;

  // Connects to the device. May be called again after a failure, and after the connection was lost.
  int Connect(const std::string& uid, const std::string& host, uint16_t port);
  // Starts to close the session permanently, and doesn't wait. To close several sessions quickly,
  // call this for all of them before the first Close.
  void BeginClose();
  // Closes the session permanently. Waits until the running functions of ClientEvents have
  // returned, except for a function that has called Close itself. This can take a second.
  void Close();

  int Send(const std::string& message);
  // Sends a request without waiting for the reply.
  int SendRequest(Request request, std::string_view payload, std::string_view data = {});
  // Sends a request and waits for the reply. The caller can use "stop" to cancel the wait. Fails
  // with kInvalidCall inside a function of ClientEvents, because no replies are read during that
  // time.
  RequestResult SendRequestAndWait(Request request, base::milliseconds timeout,
                                   std::string_view payload, std::string_view data = {},
                                   std::stop_token stop = {});

  int OpenStream(uint32_t channel, uint32_t stream);
  // Drops the channel's video frames until the next key frame. Frames without a sequence number
  // aren't dropped.
  void SkipToNextKeyFrame(uint32_t frameKind, uint32_t channel) {
    inbox_.SkipToNextKeyFrame(frameKind, channel);
  }

  // A session can have only one search for recordings at a time. Returns false if another search
  // hasn't ended yet.
  bool TryBeginRecordSearch() { return !isSearching_.exchange(true); }
  void EndRecordSearch() { isSearching_ = false; }

 private:
  enum class Phase { kNew, kConnecting, kConnected, kLost, kClosed };

  void OnData(std::span<const uint8_t> message) override { inbox_.AddRepliesAndFrames(message); }
  bool CanAcceptData() override;
  void OnClose(int code) override;
  void OnError(int code) override;
  void OnBandwidthStatistics(const iot_bandwidth_stat_t& traffic) override;

  bool TryBeginConnect();
  int FinishConnect(int linkResult);

  // These functions are called only on the receive thread:
  void ReceiveMessages();
  void OnMessage(std::vector<uint8_t> message);
  void OnConnectionLost();
  void OnFrame(const Frame& frame);
  void OnReply(const Reply& reply);
  void OnStreamReply(const Reply& reply);
  void OnSetupReply(const Reply& reply, Bytes receivedData, uint32_t announcedSize);
  void LogIfAmongFirstFrames(const Frame& frame);
  long long MsSinceStreamRequest();

  ClientEvents& events_;
  // Close first closes eventGate_, which stops all events. Its own call of OnDisconnect comes later
  // and therefore uses closeEventGate_.
  base::Gate eventGate_;
  base::Gate closeEventGate_;
  // True from the moment when a connected session is closed until OnDisconnect is called.
  std::atomic<bool> mustReportClose_{false};
  const void* const context_;
  std::atomic<uint32_t> nextRequestId_{1};
  std::atomic<bool> isSearching_{false};
  Inbox inbox_;
  std::atomic<bool> isDevicePaused_{false};  // true while the inbox is full
  BandwidthReporter bandwidthReporter_;      // used only by the link's thread

  std::mutex mutex_;
  std::condition_variable_any changed_;
  // Guarded by mutex_:
  Phase phase_ = Phase::kNew;
  std::thread receiveThread_;
  // True while SendRequestAndWait is running. Further calls must first wait until this is false.
  bool isRequestPending_ = false;
  std::optional<uint32_t> pendingRequestId_;
  std::optional<RequestResult> pendingResult_;
  base::Clock::time_point streamRequestTime_;
  int framesToLog_ = 0;

  // Must be declared last, because the link uses the other members until it is destroyed.
  const std::unique_ptr<Link> link_;
};

}  // namespace p2p_link
