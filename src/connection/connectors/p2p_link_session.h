// A session of the P2P link SDK with one device, as connectors use it.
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

// Either the id or the address may be empty.
struct LinkTarget {
  std::string id;
  std::string address;
  uint16_t port = 0;
};

// One connector at a session. Its members belong to the session.
struct LinkViewer {
  const std::shared_ptr<DeviceEvents> events;
  int channel = -1;  // the open one
};

// Any thread may call. Nobody waits for its end: the session closes in the background once the last
// of its users has let it go.
class LinkSession final : private p2p_link::ClientEvents {
 public:
  // Begins to connect.
  static std::shared_ptr<LinkSession> Open(const LinkTarget& target,
                                           std::shared_ptr<p2p_link::LinkLibrary> library);

  // The connect's result: 0, or a failure. Another one when the caller wants to stop before.
  int AwaitConnected(std::stop_token stop);
  bool isConnected();
  bool isUsable();  // connected or about to be

  bool HasHeardSince(base::Clock::time_point time) const { return heard_.load() >= time; }

  p2p_link::ClientSession& device() { return *session_; }

  // From here on the viewer gets what the device sends for it. False: the device is lost.
  bool Add(LinkViewer& viewer);
  void Remove(LinkViewer& viewer);  // closes its channel first
  // Gets the recorded frames; null: nobody does.
  void PlayTo(std::shared_ptr<DeviceEvents> player);

  // A channel sends one stream to all who show it, the one asked for last, for as long as somebody
  // does.
  int OpenChannel(LinkViewer& viewer, int channel, int stream);
  int CloseChannel(LinkViewer& viewer);
  // The device's reply is for the viewer. Those that nobody has asked for go to all.
  int SetUp(LinkViewer& viewer, std::string_view data, std::stop_token stop);
  // Devices know one search at a time. False when the caller wants to stop before its turn.
  bool BeginSearch(std::stop_token stop);
  void EndSearch();

  // The viewers hear that the device is gone, and nothing more.
  void Lose(int reason);

 private:
  struct Outcome;
  using Receivers = std::vector<std::shared_ptr<DeviceEvents>>;

  explicit LinkSession(std::shared_ptr<p2p_link::LinkLibrary> library);

  void OnDisconnect(int reason) override { Lose(reason); }
  void OnFrame(const p2p_link::Frame& frame) override;
  void OnVconData(uint32_t, const std::string& data) override { OnReply(data); }
  void OnSetupReply(const std::string& data) override { OnReply(data); }
  void OnStreamReply(p2p_link::StreamOperation operation, uint32_t channel, uint32_t stream,
                     int status, const std::string& text) override;

  Receivers ViewersOf(int channel);
  void OnReply(std::string_view data);

  const std::shared_ptr<Outcome> outcome_;  // of the connect
  const std::shared_ptr<p2p_link::ClientSession> session_;

  std::atomic<base::Clock::time_point> heard_{};  // when the device sent something last

  std::mutex streamsMutex_;     // held while a stream is opened or closed
  std::map<int, int> streams_;  // of each channel, the newest; guarded by streamsMutex_

  std::mutex mutex_;
  std::condition_variable_any turnEnded_;
  // Guarded by mutex_:
  std::vector<LinkViewer*> viewers_;
  std::shared_ptr<DeviceEvents> player_;
  LinkViewer* asker_ = nullptr;  // who awaits a reply
  bool isSearching_ = false;
  bool isLost_ = false;
};

}  // namespace connection
