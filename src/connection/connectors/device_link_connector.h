// The connector for devices that are reached through the library device_link: directly, by hole
// punching or over a relay.
#pragma once

#include "connection/connector.h"
#include "device_link/api/p2p_session.h"
#include "device_link/api/playback.h"

namespace connection {

class RUV2OVonnector final : public DED2UManager, private SessionEvents {
 public:
  explicit RUV2OVonnector(std::shared_ptr<DeviceEvents> events);
  ~RUV2OVonnector() override;

  void Cancel() override { session_->Close(); }

  int connect2(const std::string& id, const std::string& address, uint16_t port,
               const std::string& token) override;
  int connect3(const std::string& id, const std::string& address, uint16_t port) override;
  int loginP2P(const std::string& user, const std::string& password) override;

  int openChannel(int channel, int stream, bool open) override;
  int ptzCtrl(int channel, int action, bool start, int speedOrPreset, int extraParameter) override;

  void* vconCreate(const char* application) override;
  int vconSend(void* vcon, std::string_view data) override;
  void vconDestroy(void* vcon) override;

  int call(int channel) override;
  int hangup() override;
  int talkSend(const DeviceFrame& sound) override;
  int pullAlarm(int type, int channel, long ticket) override;

  std::optional<int> findFiles(int channel, int start, int end,
                               const std::function<void(const Recording&)>& onRecording) override;

  bool playBackStart(int channel, int start, int end) override;
  int playBackPause() override;
  int playBackContinue() override;
  void playBackStop() override;

 private:
  // Called on the library's threads:
  void OnDisconnect(P2PSession&, int reason) override;
  void OnFrame(P2PSession&, const DeviceFrame& frame) override;
  bool HandlesFramesWithoutBlocking() const override { return true; }
  void OnVconRecv(VCON_HANDLE& vcon, std::span<const uint8_t> data) override;
  void OnVconClosed(VCON_HANDLE& vcon) override;
  void OnRecvAlarmMsg(P2PSession&, const P2PAlarmMsgData& message) override;

  const std::shared_ptr<DeviceEvents> events_;
  const std::shared_ptr<P2PSession> session_;
  std::shared_ptr<_tagPlaybackHandle> playback_;
};

}  // namespace connection
