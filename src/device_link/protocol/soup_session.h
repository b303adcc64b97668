// The base class of all protocols that use SOUP. Derived classes only implement how to connect.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>

#include "base/clock.h"
#include "device_link/protocol/network_bound.h"
#include "device_link/protocol/protocol.h"
#include "device_link/protocol/question.h"
#include "device_link/silence.h"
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
  int PtzCtrl(int channel, REMOTE_PTZ_CMD command, bool start, int8_t param1,
              int8_t param2) override;

  int VconCreate(int vcon, const std::string& app) override;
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
  int ConnectOver(std::shared_ptr<Transfer> transfer, const std::string& ip, uint16_t port,
                  const std::string& id);
  // Makes sure that the connection is closed when the network changes. Must be called before
  // ConnectOver.
  void EndWithNetwork();
  // Sets the device id that CheckUser sends to the device with the login.
  void SetYoraId(const std::string& id);

  int Send(const std::string& message);
  ProtocolSink& sink() { return sink_; }

  // Called on the transfer's receive thread:
  void OnPack(std::span<const uint8_t> message) override;
  // Reports the loss of the connection to the sink, but only once.
  void OnDisconnect() override;
  void OnPart() override { silence_.End(); }
  bool OnSilence() override;
  void OnStreamReqOpen(const char* description, int error) override;

 private:
  void OnAuth(int error) override;
  void OnChannelCount(int count) override;
  void OnStreamDes(const _tagStreamDes& description) override;
  void OnVoP2PAnswer(std::string_view status) override;
  void OnVoP2PTalkRecv(const DeviceFrame& sound) override;
  void OnAlarmMsgPulled(long ticket, std::string_view status) override;
  void OnAlarmMsgData(const P2PAlarmMsgData& message) override;
  void OnVconRecv(int vcon, std::span<const uint8_t> data) override;

  void Lose();
  std::shared_ptr<Transfer> CurrentTransfer();
  template <class Answer>
  std::optional<Answer> Ask(const std::string& message, Question<Answer>& question,
                            std::chrono::seconds limit, long ticket = 0);
  template <class Answer>
  void SetAnswer(Question<Answer>& question, const Answer& answer);

  ProtocolSink& sink_;
  Silence silence_;                   // used only by the receive thread
  std::atomic<bool> isLive_ = false;  // true while a live stream is open

  std::mutex mutex_;
  std::condition_variable answered_;
  // Guarded by mutex_:
  std::shared_ptr<Transfer> transfer_;
  std::shared_ptr<NetworkBound> networkBound_;
  bool closed_ = false;
  bool ended_ = false;  // true after the connection has ended: no more answers arrive
  std::string yoraId_;
  int channel_ = -1;      // channel number of the last OpenChannel call
  int stream_ = -1;       // stream number of the last OpenChannel call
  bool hasCall_ = false;  // the device has answered the current voice call

  Question<int> loginError_;
  Question<int> channelCount_;
  Question<_tagStreamDes> streams_;
  Question<int> call_;
  Question<int> pull_;
};

}  // namespace device_link
