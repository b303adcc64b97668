// What all methods that speak SOUP have in common: everything but how they connect.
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

// The destructor of the class on top closes: events must not reach a half-destroyed object.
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

  // Connects over a new transfer: 0, or -1.
  int ConnectOver(std::shared_ptr<Transfer> transfer, const std::string& ip, uint16_t port,
                  const std::string& id);
  // The connection that is made next is lost when the network changes.
  void EndWithNetwork();
  // The id that the device hears with the log-in; set before it.
  void SetYoraId(const std::string& id);

  int Send(const std::string& message);
  ProtocolSink& sink() { return sink_; }

  // On the transfer's receive thread:
  void OnPack(std::span<const uint8_t> message) override;
  void OnDisconnect() override;  // reports the first end only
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
  Silence silence_;                   // used by the receive thread alone
  std::atomic<bool> isLive_ = false;  // a stream is open

  std::mutex mutex_;
  std::condition_variable answered_;
  // Guarded by mutex_:
  std::shared_ptr<Transfer> transfer_;
  std::shared_ptr<NetworkBound> networkBound_;
  bool closed_ = false;
  bool ended_ = false;  // no answers come any more
  std::string yoraId_;
  int channel_ = -1;  // opened last
  int stream_ = -1;
  bool hasCall_ = false;  // the device has answered one

  Question<int> loginError_;
  Question<int> channelCount_;
  Question<_tagStreamDes> streams_;
  Question<int> call_;
  Question<int> pull_;
};

}  // namespace device_link
