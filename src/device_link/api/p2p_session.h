// One connection to a device: what an application does with it, and what it hears of it.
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

#include "base/gate.h"
#include "base/verify_token.h"
#include "device_link/api/callback_thread.h"
#include "device_link/client/client.h"
#include "ke_p2p.h"

// What the owner of a connection hears, as "ke_p2p.h" tells. Data is good during the call only.
class SessionEvents {
 public:
  virtual void OnConnect(P2PSession&, const char* /*method*/) {}
  virtual void OnDisconnect(P2PSession&, int /*reason*/) {}
  // The samples of sound stand behind a head of 36 bytes.
  virtual void OnFrame(P2PSession&, const device_link::DeviceFrame&) {}
  // Such an owner gets live frames on the thread that receives them, without a copy.
  virtual bool NeverWaitsInOnFrame() const { return false; }
  virtual void OnLoginResult(P2PSession&, int /*result*/) {}
  virtual void OnPtzResult(P2PSession&, int /*result*/) {}
  virtual void OnVconRecv(VCON_HANDLE&, std::span<const uint8_t>) {}
  virtual void OnVconClosed(VCON_HANDLE&) {}  // by the device
  virtual void OnOpenChannel(P2PSession&, int /*channel*/, int /*stream*/, const char* /*text*/) {}
  virtual void OnRecvAlarmMsg(P2PSession&, const P2PAlarmMsgData&) {}

 protected:
  ~SessionEvents() = default;
};

// What an application knows something by. No handle comes twice: who ends one thing twice doesn't end
// another.
unsigned long NewHandle();
// The same for what an application knows by its address: this lives as long as the process.
VCON_HANDLE& NewVconHandle();

// Any thread may call, and a connection may be closed while others are still inside: whoever works
// with a session holds a shared pointer to it. The last one to let go doesn't wait for its end.
struct P2PSession final : std::enable_shared_from_this<P2PSession>,
                          private device_link::ClientSink {
 public:
  using DeviceFrame = device_link::DeviceFrame;
  using NewClient =
      std::function<std::unique_ptr<device_link::DeviceClient>(device_link::ClientSink&)>;

  // The events outlive the session's Close.
  static std::shared_ptr<P2PSession> Create(
      SessionEvents& events, const NewClient& newClient = device_link::CreateDeviceClient);

  P2PHandle handle() const { return handle_; }
  device_link::DeviceClient& client() { return *client_; }

  // Returns the protocol, or null unless the device is connected.
  std::shared_ptr<device_link::Protocol> Connected() { return client_->Current(); }
  // Returns the same for a call that waits for the device. While the caller holds the result, many
  // frames may queue up for the application, because the device's answer may arrive behind them.
  std::shared_ptr<device_link::Protocol> ConnectedWithLongQueue() {
    return callbacks_.ForQuestion(Connected());
  }
  // Returns the same for a call over a vcon. Allows the long queue only if frames can delay the vcon's
  // data: because both share a connection, or because the vcon has no receiver and its data is queued.
  std::shared_ptr<device_link::Protocol> ConnectedForVcon(bool hasReceiver = true);

  // The device has left, which the application knows, and nobody has connected again.
  bool IsLost();

  // 0, or negative. Calls OnConnect, with the method's name unless there is another text, or
  // OnDisconnect.
  int Connect(const std::string& id, const std::string& address, uint16_t port,
              const char* text = nullptr);
  // 0, 1 time-out, 2 refused, -1 not connected, or kLostAtLogin. Calls OnLoginResult, for which a
  // device that hangs up is one that doesn't answer.
  static constexpr int kLostAtLogin = -2;
  int Login(const std::string& user, const std::string& password);
  // Both, with a token that has the user and the password: 0, 1 time-out, 2 refused, -2 not
  // connected.
  int ConnectWithToken(const std::string& id, const std::string& address, uint16_t port,
                       const std::string& token);
  int OpenChannel(int channel, int stream);
  int CloseChannel();
  // Calls OnPtzResult.
  int PtzCtrl(int channel, device_link::Protocol::REMOTE_PTZ_CMD command, bool start, int8_t param1,
              int8_t param2);
  int PullAlarmMsg(int type, int channel, long ticket);
  int SendData(std::span<const uint8_t> data);
  // Ends the connection; calls OnDisconnect. Waits for a call of the events that is under way, never
  // for a device; once it has returned, they hear nothing more. What others wait for soon fails.
  void Close() { Close({shared_from_this()}); }
  static void Close(const std::vector<std::shared_ptr<P2PSession>>& sessions);

  // --- Byte channels to applications on the device ---------------------------------------------

  // Takes what comes, on a receive thread. An empty piece says that the channel is gone.
  using VconReceiver = std::function<void(std::span<const uint8_t>)>;

  // Null when the device can't be asked. Without a receiver the events get the data. The session
  // keeps the handle until DestroyVcon.
  VCON_HANDLE* CreateVcon(const std::string& app, VconReceiver receiver = nullptr);
  int SendVcon(const VCON_HANDLE* vcon, std::span<const uint8_t> data);
  // Once it has returned, the receiver isn't called any more. It may be called from there.
  int DestroyVcon(const VCON_HANDLE* vcon);
  bool HasVcon(const VCON_HANDLE* vcon) { return FindVcon(vcon) != nullptr; }
  void EnableVconCallback(bool enable) { vconCallbackEnabled_ = enable; }

  // --- For record search and playback ----------------------------------------------------------

  // They speak with the device application "spook" over a vcon or, when this is false, by the
  // protocol's FetchRecLists and Replay, whose answers come to the receivers below.
  bool recordsOverVcon() const { return recordsOverVcon_; }
  // The last one that the device accepted; nothing before.
  std::optional<base::Login> login();

  using RecordListReceiver = std::function<void(std::string_view list, int total)>;
  using ReplayReceiver = std::function<void(const DeviceFrame&)>;
  // A total of -1 says that the connection is gone. Once the call has returned, the receiver before
  // isn't called any more; that can't make it itself.
  void SetRecordListReceiver(RecordListReceiver receiver);
  // Lists don't tell whose they are: held from the request to its list.
  std::mutex recordListTurn;
  // Doesn't wait for a call of the receiver before.
  void SetReplayReceiver(ReplayReceiver receiver);
  // Has the application hear something, unless the session is closed by then.
  using Callback = std::function<void(device_link::CallbackThread::Data)>;
  void Tell(std::span<const uint8_t> data, Callback callback);

  // The connection's only playback. One that is left over goes with the session, after the last
  // receive thread; it must not own the session.
  std::mutex playbackMutex;
  // Guarded by playbackMutex:
  std::shared_ptr<_tagPlaybackHandle> playback;
  std::weak_ptr<_tagPlaybackHandle> stopped;  // the one before, whose callback may still run

 private:
  enum class State { kIdle, kConnected, kLost };

  struct Vcon {
    VCON_HANDLE& handle = NewVconHandle();
    VconReceiver receiver;
    base::Gate gate;  // in front of whoever gets the data
    std::mutex turn;  // held while the receiver gets a piece
    std::atomic<bool> open = true;
  };

  P2PSession(SessionEvents& events, const NewClient& newClient)
      : events_(events), client_(newClient(*this)) {
    frames_.Close();
  }
  ~P2PSession() = default;

  // On the receive threads:
  void OnClose(device_link::Protocol*) override;
  void OnStream(const DeviceFrame& frame) override;
  void OnVconRecv(int vcon, std::span<const uint8_t> data) override;
  void OnStreamReqOpen(int channel, int stream, const char* description) override;
  void OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) override;
  void OnFetchRecLists(std::string_view list, int total) override;
  void OnReplayData(const DeviceFrame& frame) override;

  void ReportLoss();
  void TellReceiversOfTheEnd();
  std::shared_ptr<Vcon> FindVcon(const VCON_HANDLE* vcon);
  std::shared_ptr<Vcon> FindVcon(int id);  // with mutex_ held

  const P2PHandle handle_ = NewHandle();
  SessionEvents& events_;
  base::Gate gate_;    // in front of events_ and of the receivers
  base::Gate frames_;  // the same for frames: open while a channel is
  std::atomic<bool> recordsOverVcon_ = true;
  std::atomic<bool> vconCallbackEnabled_ = true;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  State state_ = State::kIdle;  // as the application knows it
  bool connecting_ = false;
  bool isTellingLoss_ = false;
  bool closing_ = false;
  std::optional<base::Login> login_;
  std::optional<std::pair<int, int>> opened_;  // channel and stream
  std::vector<std::shared_ptr<Vcon>> vcons_;   // those of lost connections, too, until destroyed
  ReplayReceiver replayReceiver_;

  std::mutex recordListMutex_;             // held while a list is handed over
  RecordListReceiver recordListReceiver_;  // guarded by recordListMutex_

  device_link::CallbackThread callbacks_;              // it uses the members above
  std::unique_ptr<device_link::DeviceClient> client_;  // the last member: its threads end first
};
