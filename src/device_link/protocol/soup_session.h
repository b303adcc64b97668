// The base class of all protocols that use SOUP. Derived classes only implement how to connect.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>

#include "base/clock.h"
#include "device_link/hang_detector.h"
#include "device_link/protocol/network_change_listener.h"
#include "device_link/protocol/pending_request.h"
#include "device_link/protocol/protocol.h"
#include "device_link/soup/soup.h"
#include "device_link/transfer/transfer.h"

namespace device_link {

// Each derived class must call Close in its destructor, so that no event reaches a partly destroyed
// object.
class SoupSession : public Protocol, protected TransferSink, protected SoupEvents {
 public:
  void Close() override;

  LoginResult CheckUser(const std::string& user, const std::string& password) override;
  int getChannelCount() override;
  std::optional<_tagStreamDes> getStreamDes() override;
  int OpenChannel(int channel, int stream, bool open) override;
  int PtzCtrl(int channel, REMOTE_PTZ_CMD command, bool start, int8_t speedOrPreset,
              int8_t presetOption) override;

  int VconCreate(int vcon, const std::string& program) override;
  int VconSend(int vcon, std::span<const uint8_t> data) override;
  int VconDestroy(int vcon) override;

  int VoP2PCall(int talkChannel) override;
  int VoP2PHangup() override;
  int VoP2PTalkSend(const DeviceFrame& sound) override;
  int PullAlarmMsg(const char* type, int channel, long ticket) override;
  int SendData(std::span<const uint8_t> data) override;
  void ExchangeBandwidth() override;

 protected:
  explicit SoupSession(ProtocolSink& sink) : sink_(sink) {}

  // Connects to the device through a new transfer. Returns 0, or -1 on failure.
  int ConnectThrough(std::shared_ptr<Transfer> transfer, const std::string& ip, uint16_t port,
                     const std::string& id);
  // Makes sure that the connection is closed when the network changes. Must be called before
  // ConnectThrough if the transfer uses RUX or RDT: see NetworkChangeListener.
  void CloseOnNetworkChange();
  // Sets the device id that CheckUser sends to the device with the login.
  void SetYoraId(const std::string& id);

  int Send(const std::string& message);
  ProtocolSink& sink() { return sink_; }

  // Called on the transfer's receive thread:
  void OnPack(std::span<const uint8_t> message) override;
  // Notifies the sink that the connection was lost, but only once. After a change of the network,
  // called on a background thread.
  void OnDisconnect() override;
  void OnPartialMessage() override { hangDetector_.RestartTimeout(); }
  bool ShouldKeepWaitingForData() override;
  void OnStreamReqOpen(const char* description, int error) override;

 private:
  void OnLoginResult(int error) override;
  void OnChannelCount(int count) override;
  void OnStreamDescription(const _tagStreamDes& description) override;
  void OnVoiceCallAnswer(std::string_view status) override;
  void OnVoiceCallSound(const DeviceFrame& sound) override;
  void OnAlarmRequestAnswer(long ticket, std::string_view status) override;
  void OnAlarmMsgData(const P2PAlarmMsgData& message) override;
  void OnVconRecv(int vcon, std::span<const uint8_t> data) override;

  void DropConnection();
  std::shared_ptr<Transfer> CurrentTransfer();
  template <class Answer>
  std::optional<Answer> SendRequest(const std::string& message, PendingRequest<Answer>& request,
                                    std::chrono::seconds timeout, long ticket = 0);
  template <class Answer>
  void SetAnswer(PendingRequest<Answer>& request, const Answer& answer);

  ProtocolSink& sink_;
  HangDetector hangDetector_;                // used only by the receive thread
  std::atomic<bool> hasOpenStream_ = false;  // if false, the device isn't expected to send data

  std::mutex mutex_;
  std::condition_variable answered_;
  // Guarded by mutex_:
  std::shared_ptr<Transfer> transfer_;
  std::shared_ptr<NetworkChangeListener> networkListener_;
  bool isClosed_ = false;
  bool isDisconnected_ = false;  // true after the connection has ended: no more answers arrive
  std::string yoraId_;
  int lastChannel_ = -1;        // channel number of the last OpenChannel call
  int lastStream_ = -1;         // stream number of the last OpenChannel call
  bool hasCallAnswer_ = false;  // the device has answered the current voice call

  PendingRequest<int> loginRequest_;
  PendingRequest<int> channelCountRequest_;
  PendingRequest<_tagStreamDes> streamListRequest_;
  PendingRequest<int> callRequest_;
  PendingRequest<int> alarmRequest_;
};

}  // namespace device_link
