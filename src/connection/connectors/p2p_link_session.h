// A session with a device through the P2P link SDK. Several connectors can share it.
#pragma once

#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/clock.h"
#include "connection/connector.h"
#include "p2p_link/client_session.h"

namespace connection {

// The device to connect to. Either the id or the address may be empty.
struct LinkTarget {
  std::string id;
  std::string address;
  uint16_t port = 0;
};

// A connector that receives data from a session. Only the session may change the channel.
struct SessionSubscriber {
  const std::shared_ptr<DeviceEvents> events;
  int channel = -1;  // the channel whose live video this connector has opened, or -1
};

// A session that several connectors can use. All functions may be called from any thread. When the
// last owner releases the session, it closes in the background, so no thread has to wait for it.
class LinkSession final : private p2p_link::ClientEvents {
 public:
  // Creates a session and starts to connect.
  static std::shared_ptr<LinkSession> Open(const LinkTarget& target,
                                           std::shared_ptr<p2p_link::LinkLibrary> library);

  // Waits until the connection attempt has ended or "stop" is requested. Returns 0 for success, or
  // an error code.
  int WaitUntilConnected(std::stop_token stop);
  bool isConnected();
  bool isUsable();  // true while connected or still connecting

  bool HasReceivedDataSince(base::Clock::time_point time) const {
    return lastReceiveTime_.load() >= time;
  }

  p2p_link::ClientSession& clientSession() { return *session_; }

  // From now on, the subscriber receives the device's data and events. Returns false if the
  // connection to the device was lost.
  bool AddSubscriber(SessionSubscriber& subscriber);
  void RemoveSubscriber(SessionSubscriber& subscriber);  // also closes the subscriber's channel
  // Sets the object that receives the frames of a playback. If it is null, these frames are
  // discarded.
  void SetPlaybackReceiver(std::shared_ptr<DeviceEvents> receiver);

  // Opens live video for a subscriber. All subscribers of a channel receive the stream that was
  // requested last, for example the one with the lower resolution. The channel is closed when its
  // last subscriber closes it.
  int OpenChannel(SessionSubscriber& subscriber, int channel, int stream);
  int CloseChannel(SessionSubscriber& subscriber);
  // Sends a setup request and waits for the device's reply. Only this subscriber receives the
  // reply. Data that the device sends without a request goes to all subscribers.
  int SendSetupRequest(SessionSubscriber& subscriber, std::string_view data, std::stop_token stop);
  // Must be called before a search for recordings, because devices support only one search at a
  // time. Waits until no other search is running. Returns false if "stop" is requested first.
  bool AcquireSearchSlot(std::stop_token stop);
  void ReleaseSearchSlot();

  // Reports to all subscribers that the connection to the device was lost, and removes the
  // subscribers.
  void ReportDeviceLost(int reason);

 private:
  struct ConnectResult;
  using Receivers = std::vector<std::shared_ptr<DeviceEvents>>;

  explicit LinkSession(std::shared_ptr<p2p_link::LinkLibrary> library);

  void OnDisconnect(int reason) override { ReportDeviceLost(reason); }
  void OnFrame(const p2p_link::Frame& frame) override;
  void OnVconData(uint32_t, const std::string& data) override { ForwardReply(data); }
  void OnSetupReply(const std::string& data) override { ForwardReply(data); }
  void OnStreamReply(p2p_link::StreamOperation operation, uint32_t channel, uint32_t stream,
                     int status, const std::string& text) override;

  Receivers GetChannelReceivers(int channel);
  void ForwardReply(std::string_view data);

  const std::shared_ptr<ConnectResult> connectResult_;
  const std::shared_ptr<p2p_link::ClientSession> session_;

  std::atomic<base::Clock::time_point> lastReceiveTime_{};  // when the device last sent something

  std::mutex streamsMutex_;  // locked while a stream is opened or closed
  // The stream that was requested last for each channel. Guarded by streamsMutex_.
  std::map<int, int> streams_;

  std::mutex mutex_;
  std::condition_variable_any requestEnded_;
  // Guarded by mutex_:
  std::vector<SessionSubscriber*> subscribers_;
  std::shared_ptr<DeviceEvents> playbackReceiver_;
  // The subscriber that is waiting for the reply to its setup request, or null.
  SessionSubscriber* replySubscriber_ = nullptr;
  bool isSearching_ = false;
  bool isLost_ = false;
};

}  // namespace connection
