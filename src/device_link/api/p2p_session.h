// A connection between an application and one device. P2PSession has the operations of the
// connection, and SessionEvents reports its events to the owner.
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
#include <tuple>
#include <utility>
#include <vector>

#include "base/gate.h"
#include "base/verify_token.h"
#include "device_link/api/callback_thread.h"
#include "device_link/client/client.h"
#include "ke_p2p.h"

// Receives the events of a connection. P2PCallBack in ke_p2p.h describes them. Data is only valid
// until the function returns.
class SessionEvents {
 public:
  virtual void OnConnect(P2PSession& session, const char* method) {}
  virtual void OnDisconnect(P2PSession& session, int reason) {}
  // Receives each frame of the live stream. Sound data begins with a header of 36 bytes.
  virtual void OnFrame(P2PSession& session, const device_link::DeviceFrame& frame) {}
  // Returns true if OnFrame never blocks. OnFrame is then called directly on the thread that
  // receives the frames, which avoids copying them.
  virtual bool HandlesFramesWithoutBlocking() const { return false; }
  virtual void OnLoginResult(P2PSession& session, int result) {}
  virtual void OnPtzResult(P2PSession& session, int result) {}
  virtual void OnVconRecv(VCON_HANDLE& vcon, std::span<const uint8_t> data) {}
  virtual void OnVconClosed(VCON_HANDLE& vcon) {}  // called when the device has closed the vcon
  virtual void OnOpenChannel(P2PSession& session, int channel, int stream, const char* text) {}
  virtual void OnRecvAlarmMsg(P2PSession& session, const P2PAlarmMsgData& message) {}

 protected:
  ~SessionEvents() = default;
};

// Returns a new number by which an application identifies a connection or a playback. Numbers are
// never reused, so an old number can't close a newer object.
unsigned long MakeUniqueHandle();
// Returns a new vcon handle, which an application identifies by its address. The handle is never
// destroyed, so its address is never reused.
VCON_HANDLE& MakeVconHandle();

// A connection between an application and one device. All functions are thread-safe. Each thread
// that uses the session must own a shared pointer to it. Releasing the last pointer doesn't block,
// because the session is destroyed in the background.
struct P2PSession final : std::enable_shared_from_this<P2PSession>,
                          private device_link::ClientSink {
 public:
  using DeviceFrame = device_link::DeviceFrame;
  using ClientFactory =
      std::function<std::unique_ptr<device_link::DeviceClient>(device_link::ClientSink&)>;

  // Creates a session without connecting it. "events" must exist until Close has returned.
  static std::shared_ptr<P2PSession> Create(
      SessionEvents& events, const ClientFactory& createClient = device_link::CreateDeviceClient);

  P2PHandle handle() const { return handle_; }
  device_link::DeviceClient& client() { return *client_; }

  // Returns the protocol over which the device is connected, or null if it isn't connected.
  std::shared_ptr<device_link::Protocol> GetConnectedProtocol() {
    return client_->GetConnectedProtocol();
  }
  // Returns the protocol of the connected device, or null if the device isn't connected. Use it to
  // send a request and wait for the answer. While the caller keeps the pointer, slow callbacks of
  // the application don't delay the answer.
  std::shared_ptr<device_link::Protocol> GetProtocolForBlockingRequest() {
    return callbackThread_.GetDeviceForBlockingRequest(GetConnectedProtocol());
  }
  // Returns the protocol of the connected device, or null if the device isn't connected. Use it to
  // open or close a vcon, or to send a request over a vcon and wait for the answer. While the
  // caller keeps the pointer, slow callbacks of the application don't delay the answer.
  // "vconHasReceiver" must be false if the vcon was created without a receiver.
  std::shared_ptr<device_link::Protocol> GetProtocolForVconRequest(bool vconHasReceiver = true);

  // Returns whether the connection was lost and the application hasn't started to connect again.
  bool HasLostConnection();

  // Connects to a device by its id, its address, or both. Returns 0 on success and a negative number
  // on failure. Calls OnConnect or OnDisconnect before it returns. OnConnect receives
  // methodNameForOnConnect or, if this is null, the name of the connection method.
  //
  // If the session is already connected, the connection stays as it is. The application must
  // nevertheless log in again.
  int Connect(const std::string& id, const std::string& address, uint16_t port,
              const char* methodNameForOnConnect = nullptr);
  // The result of Login if the device disconnects before it answers.
  static constexpr int kDisconnectedDuringLogin = -2;
  // Logs in and calls OnLoginResult. Returns a P2PLoginResult, -1 if the device isn't connected, or
  // kDisconnectedDuringLogin.
  int Login(const std::string& user, const std::string& password);
  // Connects and logs in with a token that contains the user and the password. Returns a
  // P2PLoginResult, or -2 if the connection fails. An invalid token counts as a refused login.
  int ConnectWithToken(const std::string& id, const std::string& address, uint16_t port,
                       const std::string& token);
  // Opens a live stream. Returns 0, or a negative number if that fails.
  int OpenChannel(int channel, int stream);
  // Closes the live stream that was opened last. Always returns 0.
  int CloseChannel();
  // Starts to move a camera or its lens. If "start" is false, stops the movement. Calls
  // OnPtzResult.
  int PtzCtrl(int channel, device_link::Protocol::REMOTE_PTZ_CMD command, bool start,
              int8_t speedOrPreset, int8_t presetOption);
  int PullAlarmMsg(int type, int channel, long ticket);
  int SendData(std::span<const uint8_t> data);
  // Closes the connection for good and calls OnDisconnect. Waits until a running event callback has
  // returned, but never waits for the device. After this function has returned, no more events are
  // reported.
  void Close() { Close({shared_from_this()}); }
  static void Close(const std::vector<std::shared_ptr<P2PSession>>& sessions);

  // --- Vcons: virtual connections to programs on the device --------------------------------------

  // Receives the data of a vcon on a receive thread. Empty data means that the vcon is closed.
  using VconReceiver = std::function<void(std::span<const uint8_t> data)>;

  // Opens a vcon to a program on the device. Returns null if that fails. If there is no receiver,
  // SessionEvents::OnVconRecv receives the data. The handle is valid until DestroyVcon.
  VCON_HANDLE* CreateVcon(const std::string& program, VconReceiver receiver = nullptr);
  int SendOverVcon(const VCON_HANDLE* vcon, std::span<const uint8_t> data);
  // Closes a vcon. After this function has returned, the vcon's receiver isn't called any more. The
  // receiver itself may call this function.
  int DestroyVcon(const VCON_HANDLE* vcon);
  bool HasVcon(const VCON_HANDLE* vcon) { return FindVcon(vcon) != nullptr; }
  void SetVconCallbackEnabled(bool enabled) { vconCallbackEnabled_ = enabled; }

  // --- Record search and playback ---------------------------------------------------------------

  // Returns true if record search and playback use a vcon to the program "spook" on the device.
  // Otherwise, they use the protocol's functions FetchRecLists and ControlPlayback.
  bool recordsOverVcon() const { return recordsOverVcon_; }
  // Returns whether the device has accepted a login since the last call of Connect.
  bool IsLoggedIn();
  // Returns the last login that this device has accepted. It is kept when Connect is called again
  // for the same device, so that record searches still work.
  base::Login lastLogin();

  using RecordListReceiver = std::function<void(std::string_view list, int total)>;
  using ReplayReceiver = std::function<void(const DeviceFrame& frame)>;
  // Sets the function that receives lists of recordings. If the connection is lost, the function is
  // called with a total of -1. After this returns, the previous receiver isn't called any more.
  // Must not be called inside a receiver.
  void SetRecordListReceiver(RecordListReceiver receiver);
  // Locked while a thread requests a list of recordings and waits for it. A list doesn't show which
  // request it answers, so only one thread at a time may request a list.
  std::mutex recordListRequestMutex;
  // Sets the function that receives the frames of a playback. The previous receiver may still be
  // running when this returns.
  void SetReplayReceiver(ReplayReceiver receiver);
  using Callback = std::function<void(device_link::CallbackThread::Data data)>;
  // Runs a callback on the callback thread and passes it a copy of the data. If the session is
  // closed before that, the callback is discarded.
  void PostCallback(std::span<const uint8_t> data, Callback callback);

  // Guards the pointers below. A connection can have only one playback at a time. The playback must
  // not have a shared pointer to the session, because the session already has one to the playback.
  std::mutex playbackMutex;
  // Guarded by playbackMutex:
  std::shared_ptr<_tagPlaybackHandle> playback;
  // The previous playback, whose callback may still be running.
  std::weak_ptr<_tagPlaybackHandle> stoppedPlayback;

 private:
  enum class State { kIdle, kConnected, kLost };

  struct Vcon {
    VCON_HANDLE& handle = MakeVconHandle();
    VconReceiver receiver;
    // Closed by DestroyVcon. Afterwards, the vcon's data isn't delivered any more.
    base::Gate deliveryGate;
    std::mutex receiverMutex;  // locked while the receiver is called
    std::atomic<bool> isOpen = true;
  };

  P2PSession(SessionEvents& events, const ClientFactory& createClient)
      : events_(events), client_(createClient(*this)) {
    frameGate_.CloseAndWaitForCallbacks();
  }
  ~P2PSession() = default;

  // These functions are called on the receive threads:
  void OnClose(device_link::Protocol*) override;
  void OnStream(const DeviceFrame& frame) override;
  void OnVconRecv(int vcon, std::span<const uint8_t> data) override;
  void OnStreamReqOpen(int channel, int stream, const char* description) override;
  void OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) override;
  void OnFetchRecLists(std::string_view list, int total) override;
  void OnReplayData(const DeviceFrame& frame) override;

  void ReportLostConnection();
  void NotifyReceiversOfDisconnect();
  std::shared_ptr<Vcon> FindVcon(const VCON_HANDLE* vcon);
  std::shared_ptr<Vcon> FindVcon(int id);  // the caller must have locked mutex_

  const P2PHandle handle_ = MakeUniqueHandle();
  SessionEvents& events_;
  // Closed when the session is closed. Afterwards, events_ and the receivers aren't called any
  // more.
  base::Gate eventsGate_;
  // OnFrame is only called while this gate is open. OpenChannel and SendData open the gate, and
  // CloseChannel closes it.
  base::Gate frameGate_;
  std::atomic<bool> recordsOverVcon_ = true;
  std::atomic<bool> vconCallbackEnabled_ = true;

  std::mutex mutex_;
  std::condition_variable stateChanged_;
  // Guarded by mutex_:
  State state_ = State::kIdle;  // the state that was reported to the application
  bool isConnecting_ = false;
  bool isReportingLoss_ = false;
  bool isClosing_ = false;
  bool isLoggedIn_ = false;
  base::Login lastLogin_;
  std::tuple<std::string, std::string, uint16_t> target_;  // id, address and port of the device
  std::optional<std::pair<int, int>> openStream_;          // channel and stream of the live video
  // Includes the vcons of lost connections until DestroyVcon is called for them.
  std::vector<std::shared_ptr<Vcon>> vcons_;
  ReplayReceiver replayReceiver_;

  std::mutex recordListMutex_;             // locked while recordListReceiver_ is called
  RecordListReceiver recordListReceiver_;  // guarded by recordListMutex_

  // Must be declared after the members above. Its thread uses them until this member is destroyed.
  device_link::CallbackThread callbackThread_;
  // Must be the last member. It is then destroyed first, while the members that its threads use
  // still exist.
  std::unique_ptr<device_link::DeviceClient> client_;
};
