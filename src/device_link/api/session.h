// One connection of the ke_p2p API: turns what its client hears into the application's callbacks,
// and serves the API's functions.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/verify_token.h"
#include "device_link/api/ke_p2p.h"
#include "device_link/client/client.h"

// The API's functions may be called by any thread, and a connection may be closed while others are
// still inside: whoever works with a session holds a shared pointer to it.
struct P2PSession final : device_link::ProtocolSink {
 public:
  using DeviceFrame = device_link::DeviceFrame;
  using NewClient = std::function<std::unique_ptr<device_link::IClient>(ProtocolSink&)>;

  explicit P2PSession(const P2PCallBack& callbacks,
                      const NewClient& newClient = device_link::CreateClient);
  ~P2PSession();

  P2PHandle handle() const { return reinterpret_cast<P2PHandle>(this); }
  device_link::IClient& client() { return *client_; }

  // The protocol to work with, null unless the device is connected.
  std::shared_ptr<device_link::Protocol> Connected();

  // 0, or negative. Calls OnConnect or OnDisconnect.
  int Connect(const std::string& id, const std::string& address, uint16_t port);
  // 0, 1 time-out, 2 refused, -1. Calls OnLoginResult.
  int Login(const std::string& user, const std::string& password);
  int OpenChannel(int channel, int stream);
  int CloseChannel();
  // Calls OnPtzResult.
  int PtzCtrl(int channel, device_link::Protocol::REMOTE_PTZ_CMD command, bool start, int8_t param1,
              int8_t param2);
  int SendData(std::span<const uint8_t> data);
  // Ends the connection; calls OnDisconnect. Once it has returned, no receive thread calls back.
  void Close();

  // --- Byte channels to applications on the device ---------------------------------------------

  // Takes what comes, on a receive thread. An empty piece says that the channel is gone.
  using VconReceiver = std::function<void(std::span<const uint8_t>)>;

  // Null when the device can't be asked. Without a receiver the application's callback gets the
  // data. The session keeps the handle until DestroyVcon.
  VCON_HANDLE* CreateVcon(const std::string& app, VconReceiver receiver = nullptr);
  int SendVcon(const VCON_HANDLE* vcon, std::span<const uint8_t> data);
  // Once it has returned, the receiver isn't called any more; so don't call it from there.
  int DestroyVcon(const VCON_HANDLE* vcon);
  bool HasVcon(const VCON_HANDLE* vcon) { return FindVcon(vcon) != nullptr; }
  void EnableVconCallback(bool enable) { vconCallbackEnabled_ = enable; }

  // --- For record search and playback ----------------------------------------------------------

  // They speak with the device application "spook" over a vcon or, when this is false, by the
  // protocol's FetchRecLists and Replay, whose answers come to the receivers below.
  bool recordsOverVcon() const { return recordsOverVcon_; }
  // The last one that the device accepted; nothing before.
  std::optional<base::Login> login();

  // Null ends it. Once the call has returned, the receiver before isn't called any more; so don't
  // call it from there.
  using RecordListReceiver = std::function<void(std::string_view list, int total)>;
  using ReplayReceiver = std::function<void(const DeviceFrame&)>;
  // A total of -1 says that the connection is gone.
  void SetRecordListReceiver(RecordListReceiver receiver);
  void SetReplayReceiver(ReplayReceiver receiver);

  // The connection's only playback. One that is left over goes with the session, after the last
  // receive thread; it must not own the session.
  std::mutex playbackMutex;
  std::shared_ptr<_tagPlaybackHandle> playback;  // guarded by playbackMutex

 private:
  enum class State { kIdle, kConnected, kLost };

  // A channel with its receiver. The lock is held while data is handed over.
  struct Vcon {
    VCON_HANDLE handle;
    VconReceiver receiver;
    std::mutex delivery;
    bool open = true;  // guarded by delivery
  };

  void OnClose(device_link::Protocol*) override;
  void OnStream(const DeviceFrame& frame) override;
  void OnVconRecv(int vcon, std::span<const uint8_t> data) override;
  void OnStreamReqOpen(int channel, int stream, const char* description) override;
  void OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) override;
  void OnFetchRecLists(std::string_view list, int total) override;
  void OnReplayData(const DeviceFrame& frame) override;

  std::shared_ptr<Vcon> FindVcon(const VCON_HANDLE* handle);
  void ReportLoss();
  void TellReceiversOfTheEnd();

  const P2PCallBack callbacks_;
  std::atomic<bool> vconCallbackEnabled_ = true;
  std::atomic<bool> recordsOverVcon_ = true;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  State state_ = State::kIdle;  // as the application knows it
  bool connecting_ = false;
  bool closing_ = false;
  std::optional<base::Login> login_;
  std::optional<std::pair<int, int>> opened_;  // channel and stream
  std::vector<std::shared_ptr<Vcon>> vcons_;
  int vconsBeingMade_ = 0;

  // Held while a frame is handed over, so that none comes once a channel is closed.
  std::mutex frameDelivery_;
  // Guarded by frameDelivery_:
  bool streaming_ = false;
  std::string sound_;  // the last sound frame behind its head

  // Held while a list or a replayed frame is handed over.
  std::mutex recordDelivery_;
  // Guarded by recordDelivery_:
  RecordListReceiver recordListReceiver_;
  ReplayReceiver replayReceiver_;

  std::unique_ptr<device_link::IClient> client_;  // the last member: its threads end first
};

namespace device_link {

// --- The connections that the API's callers know, from creation to closing ---------------------

// Null for any other number, and before ke_p2p_init.
std::shared_ptr<P2PSession> FindSession(P2PHandle handle);
std::shared_ptr<P2PSession> FindSessionOf(const VCON_HANDLE* vcon);
std::vector<std::shared_ptr<P2PSession>> Sessions();

}  // namespace device_link
