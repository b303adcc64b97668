// Devices reached through the P2P link SDK. All connections to one device share one SDK session,
// which stays open for the next connection until the device is lost. A playback has a session of
// its own.
#pragma once

#include "connection/connector.h"

struct proc_context_s;
struct replay_play_context_s;

namespace connection {

class RUV2OVonnectorVLNKSDK : public DED2UManager {
 public:
  explicit RUV2OVonnectorVLNKSDK(std::shared_ptr<DeviceEvents> events);
  ~RUV2OVonnectorVLNKSDK() override;

  void Cancel() override {}  // its session may be used by others

  int connect2(const std::string& id, const std::string& address, uint16_t port,
               const std::string& token) override;
  int connect3(const std::string& id, const std::string& address, uint16_t port) override;
  int loginP2P(const std::string& user, const std::string& password) override;

  int openChannel(int channel, int stream, bool open) override;
  int ptzCtrl(int channel, int action, bool start, int param1, int param2) override;

  void* vconCreate(const char* application) override;
  int vconSend(void* vcon, std::string_view data) override;
  void vconDestroy(void* vcon) override;

  int call(int channel) override;
  int hangup() override;
  int talkSend(const TalkPacket& packet) override;
  int pullAlarm(int, int, long) override { return -1; }  // the SDK has no alarms

  bool findFiles(int channel, int start, int end,
                 const std::function<void(const Recording&)>& found) override;

  bool playBackStart(int channel, int start, int end) override;
  int playBackPause() override;
  int playBackContinue() override;
  void playBackStop() override;

  struct Device;
  struct Viewer;

 private:
  proc_context_s* OpenReplaySession();

  const std::unique_ptr<Viewer> viewer_;

  // How the device was reached, for the session of a playback.
  std::string id_;
  std::string address_;
  uint16_t port_ = 0;
  std::string token_;
  std::string user_;
  std::string password_;

  proc_context_s* replaySession_ = nullptr;
  replay_play_context_s* replay_ = nullptr;
};

}  // namespace connection
